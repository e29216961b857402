// Groups within groups, or layers within layers, and whether one may be put into another.

import { limits } from './scene.ts';

type Nested = { readonly id: string; readonly parentId?: unknown };

export const parentOf = (record: Partial<Nested> | undefined): string | null =>
  (record?.parentId as string | undefined) ?? null;

export class Tree {
  readonly #parents: Map<string, string | null>;
  #children: Map<string | null, Set<string>> | undefined;

  /** What names a record that isn't there lies at the top. */
  constructor(records: readonly Nested[]) {
    this.#parents = new Map(records.map((record) => [record.id, parentOf(record)]));
    for (const [id, parent] of this.#parents)
      if (parent !== null && !this.#parents.has(parent)) this.#parents.set(id, null);
  }

  parentOf(id: string): string | null {
    return this.#parents.get(id) ?? null;
  }

  isSound(): boolean {
    for (const id of this.#parents.keys()) if (this.#depth(id) > limits.levels) return false;
    return true;
  }

  /** Puts one into another, or at the top. Answers whether it may lie there. */
  put(id: string, parent: string | null): boolean {
    if (parent && !(this.#parents.has(parent) && this.#depth(parent) + this.#height(id) <= limits.levels)) return false;
    for (let above = parent; above; above = this.parentOf(above)) if (above === id) return false;
    const children = this.#below();
    children.get(this.parentOf(id))?.delete(id);
    this.#parents.set(id, parent);
    (children.get(parent) ?? children.set(parent, new Set()).get(parent)!).add(id);
    return true;
  }

  /** How many levels there are from the top down to this one. It stops counting at one too many, as in a circle. */
  #depth(id: string): number {
    let levels = 0;
    for (let at: string | null = id; at && levels <= limits.levels; at = this.parentOf(at)) levels++;
    return levels;
  }

  /** How many levels there are from this one down. */
  #height(id: string): number {
    let levels = 0;
    for (let row = [id]; row.length && levels <= limits.levels; levels++)
      row = row.flatMap((above) => [...(this.#below().get(above) ?? [])]);
    return levels;
  }

  #below(): Map<string | null, Set<string>> {
    if (this.#children) return this.#children;
    this.#children = new Map();
    for (const [id, parent] of this.#parents) {
      if (!this.#children.has(parent)) this.#children.set(parent, new Set());
      this.#children.get(parent)!.add(id);
    }
    return this.#children;
  }
}
