// Bridge objects: how a page's object and the core's handlers are both built from one table.
//
//   export const boardBridge = {
//     save: bulk<Scene, [as: boolean], Saved | null>('save'),             // like request, for a large first argument
//     open: request<[], Loaded | null>('open'),                           // answers a Result
//     widgets: actions<WidgetActions>('widgets'),                         // like request, for several under one name
//     theme: plain<[value?: Appearance], Appearance | null>('app-theme'), // answers the value, or rejects
//     dirty: send<[unsaved: boolean]>('dirty'),                           // one way, page to core; failures are logged
//     onCommand: event<Command>('command'),                               // one way, core to page
//     onSaveAll: question<undefined, boolean>('save-all'),                // the core asks, the page answers
//   };
//   declare global { const board: BridgeObject<typeof boardBridge> }
//
// A member arrives together with the handler that answers it: `answer` and `answerActions` in core/answers.ts, where
// `askPage` asks a question as well.
// Only a window whose own table has a member can reach its handler, and only from its page's main frame,
// so a handler never asks who is calling.

import type { Explanation } from './explained.ts';

/**
 * The answer to almost every request of a page to the core. The sentence is shown to the user as it stands; the status
 * is that of the online service, where it has refused. More comes with an `Explained` failure alone.
 */
export type Result<T> = { ok: true; value: T } | ({ ok: false; error: string } & Explanation);

/** What the user reads of a failure. */
export function sentence(error: unknown): string {
  return (error instanceof Error && error.message) || 'Something went wrong.';
}

export type BridgeMember<Kind extends string, Args extends unknown[], Value> = {
  readonly kind: Kind;
  readonly channel: string;
  /** Types only; never there at run time. */
  readonly carries?: { args: Args; value: Value };
};
type Request<Args extends unknown[], Value> = BridgeMember<'request', Args, Value>;
type Plain<Args extends unknown[], Value> = BridgeMember<'plain', Args, Value>;
/** What may be asked under one name: `type WidgetActions = { stop(id: string): true; … }`. */
export type ActionTable<Table> = { readonly [Name in keyof Table]: (data: never) => unknown };
export type Actions<Table> = BridgeMember<'actions', [action: keyof Table, data: unknown], unknown> & {
  /** The answer to any other. */
  readonly unknown: string;
  /** Types only. */
  readonly table?: Table;
};
/** The same actions, each with more in its data. */
export type With<More, Table extends ActionTable<Table>> = {
  readonly [Name in keyof Table]: (
    data: More & (Parameters<Table[Name]> extends [infer Data] ? Data : unknown),
  ) => ReturnType<Table[Name]>;
};
type Act<Table extends ActionTable<Table>> = <Name extends keyof Table>(
  action: Name,
  ...data: Parameters<Table[Name]>
) => Promise<Result<ReturnType<Table[Name]>>>;
type Send<Args extends unknown[]> = BridgeMember<'send', Args, void>;
type Event<News> = BridgeMember<'event', [], News>;
export type Question<Data, Answer> = BridgeMember<'question', [data: Data], Answer>;
/**
 * A request whose first argument may be tens of megabytes. It leaves the page as JSON text beside the other
 * messages, and the core's handler gets a promise of its bytes, unread, to hand on to a worker. The handler
 * starts in its turn among the messages, before the bytes have arrived.
 */
type Bulk<Large, Rest extends unknown[], Value> = BridgeMember<'bulk', [large: Large, ...rest: Rest], Value>;
/** The local path of a file that the page received by drop, paste or choice; empty for one made in memory. */
type FilePath = BridgeMember<'path', [file: object], string>;

export type AnyBridgeMember = BridgeMember<string, unknown[], unknown>;
export type BridgeTable = Readonly<Record<string, AnyBridgeMember>>;

export const request = <Args extends unknown[], Value>(channel: string): Request<Args, Value> => ({
  kind: 'request',
  channel,
});
export const actions = <Table extends ActionTable<Table>>(
  channel: string,
  unknown = `Unknown ${channel} action.`,
): Actions<Table> => ({ kind: 'actions', channel, unknown });
export const plain = <Args extends unknown[], Value>(channel: string): Plain<Args, Value> => ({
  kind: 'plain',
  channel,
});
export const send = <Args extends unknown[]>(channel: string): Send<Args> => ({ kind: 'send', channel });
export const event = <News>(channel: string): Event<News> => ({ kind: 'event', channel });
export const question = <Data, Answer>(channel: string): Question<Data, Answer> => ({ kind: 'question', channel });
export const bulk = <Large, Rest extends unknown[], Value>(channel: string): Bulk<Large, Rest, Value> => ({
  kind: 'bulk',
  channel,
});
export const filePath = (): FilePath => ({ kind: 'path', channel: '' });

/** The object that a page sees. */
export type BridgeObject<Members> = {
  readonly [Name in keyof Members]: Members[Name] extends Request<infer Args, infer Value>
    ? (...args: Args) => Promise<Result<Value>>
    : Members[Name] extends Actions<infer Table extends ActionTable<Table>>
      ? Act<Table>
      : Members[Name] extends BridgeMember<'bulk', infer Args, infer Value>
        ? (...args: Args) => Promise<Result<Value>>
        : Members[Name] extends BridgeMember<'plain' | 'path', infer Args, infer Value>
          ? (...args: Args) => Promise<Value>
          : Members[Name] extends Send<infer Args>
            ? (...args: Args) => void
            : Members[Name] extends Event<infer News>
              ? (listener: (news: News) => void) => () => void
              : Members[Name] extends Question<infer Data, infer Answer>
                ? /** Whoever says last how to answer is asked. */ (
                    answer: (data: Data) => Answer | Promise<Answer>,
                  ) => void
                : never;
};
