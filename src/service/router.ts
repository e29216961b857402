// Finds the handler of a request by method and path. Named parts of a path match anything but a slash, and a part that
// is written out goes before a named one.

import { decoded } from '../model/decoded.ts';
import type { Handler } from './subject.ts';

type Branch = { parts: Map<string, Branch>; named?: Branch; handlers: Map<string, Handler> };
type Found = { handler: Handler; path: Record<string, string> };

const branch = (): Branch => ({ parts: new Map(), handlers: new Map() });

/** Answers undefined when nothing is at this path, and null when it can't be used in this way. */
export function router(handlers: readonly Handler[]): (method: string, path: string) => Found | undefined | null {
  const root = branch();
  for (const handler of handlers) {
    let at = root;
    for (const part of handler.path.slice(1).split('/')) {
      if (part.startsWith(':')) at = at.named ??= branch();
      else {
        const next = at.parts.get(part) ?? branch();
        at.parts.set(part, next);
        at = next;
      }
    }
    if (at.handlers.has(handler.method)) throw new Error(`${handler.method} ${handler.path} has two handlers.`);
    at.handlers.set(handler.method, handler);
  }

  return (method, path) => {
    const parts = path.slice(1).split('/');
    const end = walk(root, parts, 0);
    if (!end) return undefined;
    const handler = end.handlers.get(method);
    if (!handler) return null;
    const named: Record<string, string> = {};
    for (const [at, part] of handler.path.slice(1).split('/').entries())
      if (part.startsWith(':')) named[part.slice(1)] = decoded(parts[at]!);
    return { handler, path: named };
  };
}

function walk(at: Branch, parts: readonly string[], depth: number): Branch | undefined {
  if (depth === parts.length) return at.handlers.size ? at : undefined;
  const part = parts[depth]!;
  const written = at.parts.get(part);
  const found = written && walk(written, parts, depth + 1);
  return found ?? (part && at.named ? walk(at.named, parts, depth + 1) : undefined);
}
