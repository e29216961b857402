// The core's side of every bridge object: one handler for each channel of the tables in shell/*-bridge.ts.

import type { Actions, ActionTable, BridgeMember, Question, Result } from '../bridge/bridge.ts';
import { Explained } from '../bridge/explained.ts';
import type { Answerer, HostWindow } from '../platform/host.ts';
import { spoken } from './file-failure.ts';

/** What a handler gets: a large first argument comes as a promise of its JSON bytes. */
type Received<Kind, Args extends unknown[]> = Kind extends 'bulk'
  ? Args extends [unknown, ...infer Rest]
    ? [large: Promise<Uint8Array>, ...rest: Rest]
    : never
  : Args;
type Asked = 'request' | 'plain' | 'send' | 'bulk';
type Handler = (window: HostWindow, ...args: unknown[]) => unknown;

const handlers = new Map<string, { kind: string; handler: Handler }>();

/**
 * Answers one member of a bridge object. The handler tells the story of one request: what it returns is the value,
 * and what it throws reaches the page as one sentence.
 */
export function answer<Kind extends Asked, Args extends unknown[], Value>(
  member: BridgeMember<Kind, Args, Value>,
  handler: (...args: Received<Kind, Args>) => Value | Promise<Value>,
): void {
  answerWindow(member, (_, ...args) => handler(...args));
}

/** The same for the few channels whose answer depends on the window that asks. */
export function answerWindow<Kind extends Asked, Args extends unknown[], Value>(
  { kind, channel }: BridgeMember<Kind, Args, Value>,
  handler: (window: HostWindow, ...args: Received<Kind, Args>) => Value | Promise<Value>,
): void {
  handlers.set(channel, { kind, handler: handler as Handler });
}

type Soon<T> = Promise<T> | T;
/** By action, what is done with its data for the window that asks. */
export type Handlers<Table extends ActionTable<Table>> = {
  readonly [Name in keyof Table]: (
    data: Parameters<Table[Name]>[0],
    window: HostWindow,
  ) => Soon<ReturnType<Table[Name]>>;
};

/** The same for actions that work on something which is found, or refused, before each of them. */
export type Works<Found, Table extends ActionTable<Table>> = {
  readonly [Name in keyof Table]: (found: Found, data: Parameters<Table[Name]>[0]) => Soon<ReturnType<Table[Name]>>;
};
export function workingOn<Found, Table extends ActionTable<Table>>(
  find: (window: HostWindow, data: Parameters<Table[keyof Table]>[0]) => Found,
  works: Works<Found, Table>,
): Handlers<Table> {
  const names = Object.keys(works) as (keyof Table)[];
  const handler = (name: keyof Table) => (data: never, window: HostWindow) => works[name](find(window, data), data);
  return Object.fromEntries(names.map((name) => [name, handler(name)])) as Handlers<Table>;
}

/** Answers a member that stands for several actions. */
export function answerActions<Table extends ActionTable<Table>>(
  { kind, channel, unknown }: Actions<Table>,
  actions: Handlers<Table>,
): void {
  const handler = (window: HostWindow, action: keyof Table, data: never): unknown => {
    if (!Object.hasOwn(actions, action)) throw new Error(unknown);
    return actions[action](data, window);
  };
  handlers.set(channel, { kind, handler: handler as Handler });
}

/** Asks a page what only it knows. Fails with its sentence, or when it is gone. */
export const askPage = <Data, Answer>(
  window: HostWindow,
  { channel }: Question<Data, Answer>,
  data: Data,
): Promise<Answer> => window.ask(channel, data) as Promise<Answer>;

export const answerPage: Answerer = async ({ window }, channel, args) => {
  const { kind, handler } = handlers.get(channel) ?? missing();
  if (kind === 'send' || kind === 'plain') return handler(window, ...args);
  try {
    return { ok: true, value: await handler(window, ...args) } satisfies Result<unknown>;
  } catch (error) {
    const { status, code, failure } = Object(error) as Explained;
    const more = { ...(status && { status }), ...(error instanceof Explained && { code, failure }) };
    return { ok: false, error: spoken(error), ...more } as Result<unknown>;
  }
};

function missing(): never {
  throw new Error('Unavailable.');
}
