// What a row of routes.ts is made of. A row types both ends of a call: `ask` in the application, and the handler
// that `on` registers in the service.
//
//   createBoard: post('/api/boards')<{ body: NewBoard; answer: { board: { id: string } } }>(),
//   canvas: get('/api/boards/:board/canvas')<{ query: { revision?: string }; answer: CanvasState }>(),
//   scene: get('/api/boards/:board/scene')<{ answer: Bytes }>(),

/** Stands for what isn't JSON: a file, an archive, a stream of events. */
export type Bytes = { readonly bytes: true };

/** Answers that nobody reads. */
export type Done = Record<string, never>;

/** What goes along with a call, beside what its path names. */
export type Exchange = { query?: Record<string, string | undefined>; body?: unknown; answer: unknown };

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

export type Route<Path extends string = string, Traffic extends Exchange = Exchange> = {
  readonly method: Method;
  /** Parts that begin with a colon stand for ids. */
  readonly path: Path;
  /** Types only; never there at run time. */
  readonly carries?: Traffic;
};

/** The names after the colons of a path. */
export type Named<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? Name | Named<`/${Rest}`>
  : Path extends `${string}:${infer Name}`
    ? Name
    : never;

const row =
  (method: Method) =>
  <Path extends string>(path: Path) =>
  <Traffic extends Exchange>(): Route<Path, Traffic> => ({ method, path });

export const get = row('GET');
export const post = row('POST');
export const put = row('PUT');
export const patch = row('PATCH');
export const remove = row('DELETE');

/** The address of a call, from the values of its path and its query. */
export function address(
  path: string,
  named: Readonly<Record<string, string | number>> = {},
  query: Readonly<Record<string, string | undefined>> = {},
): string {
  const filled = path.replace(/:(\w+)/g, (_, name) => encodeURIComponent(String(named[name])));
  const asked = new URLSearchParams(Object.entries(query).filter((pair): pair is [string, string] => pair[1] != null));
  return asked.size ? `${filled}?${asked}` : filled;
}
