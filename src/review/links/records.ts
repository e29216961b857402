// The board's records by what a thread names, for whoever goes through thousands of them. Comments are written back
// together, by `save`: their lists are replaced as a whole.

import type { Annotation, Item, ReviewComment, Scene } from '../../model/scene.ts';
import { commentsOf, setComments } from '../comments.ts';

type Comments = Map<string, ReviewComment>;

/**
 * Items are indexed in the constructor; the other lookups are built on first use, so a run that
 * never asks about drawings or notes never scans for them. Adding and removing must go through
 * this class, or an index already built goes stale.
 */
export class Records {
  readonly #scene: Scene;
  readonly #items: Map<string, Item>;
  /**
   * Each item's list is read once and edited here; the item itself has its old comments until
   * `save`.
   */
  readonly #comments = new Map<Item, Comments>();
  readonly #changed = new Set<Item>();
  #drawings: Map<string, Annotation> | undefined;
  #drawingsOn: Map<string, Annotation[]> | undefined;
  #notes: Map<string, Item> | undefined;

  constructor(scene: Scene) {
    this.#scene = scene;
    this.#items = new Map(scene.items.map((item) => [item.id, item]));
  }

  item(id: string): Item | undefined {
    return this.#items.get(id);
  }

  /** The note that a thread has become, by the name that it was given then. */
  note(source: string): Item | undefined {
    // Items without a `reviewSource` are left out, so ordinary items can't be found as notes.
    this.#notes ??= new Map(
      this.#scene.items.flatMap((item) => (item.reviewSource ? [[item.reviewSource, item] as const] : [])),
    );
    return this.#notes.get(source);
  }

  addNote(note: Item): void {
    this.#scene.items.push(note);
    this.#items.set(note.id, note);
    // An index not built yet is skipped: it will be built from `scene.items`, which holds the note
    // by then.
    this.#notes?.set(note.reviewSource!, note);
  }

  removeNote(note: Item): void {
    this.#scene.items = this.#scene.items.filter((item) => item !== note);
    this.#items.delete(note.id);
    this.#notes?.delete(note.reviewSource!);
  }

  comments(item: Item): ReadonlyMap<string, ReviewComment> {
    return this.#commentsOf(item);
  }

  #commentsOf(item: Item): Comments {
    let known = this.#comments.get(item);
    if (!known) this.#comments.set(item, (known = new Map(commentsOf(item).map((comment) => [comment.id, comment]))));
    return known;
  }

  /** One that is there already keeps its place. */
  putComment(item: Item, comment: ReviewComment): void {
    this.#commentsOf(item).set(comment.id, comment);
    this.#changed.add(item);
  }

  removeComment(item: Item, id: string): void {
    // An unknown id doesn't mark the item, so `save` leaves its list alone.
    if (this.#commentsOf(item).delete(id)) this.#changed.add(item);
  }

  drawing(id: string): Annotation | undefined {
    this.#drawings ??= new Map(this.#scene.annotations.map((drawing) => [drawing.id, drawing]));
    return this.#drawings.get(id);
  }

  drawingsOn(item: string): readonly Annotation[] {
    if (!this.#drawingsOn) {
      // The map is assigned before it is filled because `#attach` writes into the field and does
      // nothing while that is undefined.
      this.#drawingsOn = new Map();
      for (const drawing of this.#scene.annotations) this.#attach(drawing);
    }
    return this.#drawingsOn.get(item) ?? [];
  }

  #attach(drawing: Annotation): void {
    const { parent } = drawing;
    if (!parent) return;
    const known = this.#drawingsOn?.get(parent);
    if (known) known.push(drawing);
    else this.#drawingsOn?.set(parent, [drawing]);
  }

  addDrawing(drawing: Annotation): void {
    this.#scene.annotations.push(drawing);
    this.#drawings?.set(drawing.id, drawing);
    this.#attach(drawing);
  }

  removeDrawings(ids: readonly string[]): void {
    // With no known id among them, the array and both indexes stay as they are.
    if (!ids.some((id) => this.drawing(id))) return;
    const gone = new Set(ids);
    this.#scene.annotations = this.#scene.annotations.filter(({ id }) => !gone.has(id));
    this.#drawings = this.#drawingsOn = undefined;
  }

  /**
   * An item is written once however often it changed: three comments put on it make one
   * `setComments`. Clearing the set makes a second `save` write nothing.
   */
  save(): void {
    for (const item of this.#changed) setComments(item, [...this.#commentsOf(item).values()]);
    this.#changed.clear();
  }
}
