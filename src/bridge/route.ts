// What a row of routes.ts is made of. A row types both ends of a call: `ask` in the application, and the handler
// that `on` registers in the service.
//
//   createBoard: post('/api/boards')<{ body: NewBoard; answer: { board: { id: string } } }>(),
//   canvas: get('/api/boards/:board/canvas')<{ query: { revision?: string }; answer: CanvasState }>(),
//   scene: get('/api/boards/:board/scene')<{ answer: Bytes }>(),
//   send: post('/api/bug-reports', 'again')<{ body: BugReport; answer: { id: string } }>(),

/** Stands for what isn't JSON: a file, an archive, a stream of events. */
export type Bytes = { readonly bytes: true };

/** Answers that nobody reads. */
export type Done = Record<string, never>;

/** What goes along with a call, beside what its path names. */
export type Exchange = { query?: Record<string, string | undefined>; body?: unknown; answer: unknown };

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/**
 * What becomes of a call whose answer is lost: nobody knows then whether it has arrived. So it "fails", unless the service
 * counts it once, however often it comes: for an id of its own, or since it sets a value.
 */
export type WhenLost =
  | 'fails'
  /** Goes again, for some seconds. */
  | 'again'
  /** Goes again as well, with an id for what it makes: each time, the service would make another one. */
  | 'named'
  /** Goes again as well, and the next one to the same place waits for it: an older value must not come after a newer one. */
  | 'in turn'
  /** Goes until it is answered, over any number of lines. */
  | 'waits';

export type Route<Path extends string = string, Traffic extends Exchange = Exchange> = {
  readonly method: Method;
  /** Parts that begin with a colon stand for ids. */
  readonly path: Path;
  readonly whenLost: WhenLost;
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
  (method: Method, usual: WhenLost = 'fails') =>
  <Path extends string>(path: Path, whenLost = usual) =>
  <Traffic extends Exchange>(): Route<Path, Traffic> => ({ method, path, whenLost });

/** Where a call names what it makes. */
export const idHeader = 'x-new-id';

/** Whoever reads changes nothing. */
export const get = row('GET', 'again');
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
