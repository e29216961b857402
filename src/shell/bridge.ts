// Bridge objects: how a page's object and the core's handlers are both built from one table.
//
//   export const boardBridge = {
//     save: request<[scene: Scene, as: boolean], Saved | null>('save'),   // answers a Result
//     theme: plain<[value?: Appearance], Appearance | null>('app-theme'), // answers the value, or rejects
//     dirty: send<[unsaved: boolean]>('dirty'),                           // one way, page to core
//     onCommand: event<Command>('command'),                               // one way, core to page
//   };
//   declare global { const board: BridgeObject<typeof boardBridge> }
//
// A member arrives together with the handler that answers it.

/** The answer to almost every request of a page to the core. The sentence is shown to the user as it stands. */
export type Result<T> = { ok: true; value: T } | { ok: false; error: string };

export type Member<Kind extends string, Args extends unknown[], Value> = {
  readonly kind: Kind;
  readonly channel: string;
  /** Types only; never there at run time. */
  readonly carries?: { args: Args; value: Value };
};
export type Request<Args extends unknown[], Value> = Member<'request', Args, Value>;
export type Plain<Args extends unknown[], Value> = Member<'plain', Args, Value>;
export type Send<Args extends unknown[]> = Member<'send', Args, void>;
export type Event<News> = Member<'event', [], News>;

export const request = <Args extends unknown[], Value>(channel: string): Request<Args, Value> => ({
  kind: 'request',
  channel,
});
export const plain = <Args extends unknown[], Value>(channel: string): Plain<Args, Value> => ({
  kind: 'plain',
  channel,
});
export const send = <Args extends unknown[]>(channel: string): Send<Args> => ({ kind: 'send', channel });
export const event = <News>(channel: string): Event<News> => ({ kind: 'event', channel });

/** The object that a page sees. */
export type BridgeObject<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends Request<infer Args, infer Value>
    ? (...args: Args) => Promise<Result<Value>>
    : Table[Name] extends Plain<infer Args, infer Value>
      ? (...args: Args) => Promise<Value>
      : Table[Name] extends Send<infer Args>
        ? (...args: Args) => void
        : Table[Name] extends Event<infer News>
          ? (listener: (news: News) => void) => () => void
          : never;
};
