// What the core asks of the board's page for the assistant, and what comes back. The board itself does all of it, so
// the assistant can do nothing that its user couldn't.

import type { Fields } from '../model/reading.ts';
import type { Collection, Rect } from '../model/scene.ts';
import type { Plan } from './plan/plan.ts';

/** By operation: what is sent along, and what a success answers. */
export type NativeOperations = {
  inspect: { args: Look; value: Inspected };
  /** The objects of an inspected board, a few at a time: there may be thousands. `nativeRequests` reads them for everybody. */
  objects: { args: { state: string; known?: string | undefined; from: number }; value: Stretch };
  capture: { args: Record<string, never>; value: Capture };
  'open-board': { args: { boardKey: string }; value: undefined };
  undo: { args: { guard: string }; value: { undone: true } };
  execute: { args: { callId: string; plan: Plan; known?: Known | undefined }; value: Executed };
};
export type Look = {
  /** The name alone, or also the tables, where the objects aren't needed: there may be thousands. */
  only?: 'name' | 'tables';
  /** Waits until nobody drags or types, since a change comes next. */
  whenFree?: true;
  /** The conversation whose model is told of it. */
  toldTo?: string;
};

/** What a model has seen of the things that it names. */
export type Known = {
  conversation: string;
  /** By their ids, the look that it was last told of them by. */
  looks: Readonly<Record<string, number>>;
  /** The first look of its request, for whatever it was never told of. */
  first: number;
};

export type NativeOperation = keyof NativeOperations;

export type NativeRequest = {
  [Name in NativeOperation]: {
    /** The request of the user that this belongs to. */
    runId: string;
    /** The board that it is about. Only looking needs none. */
    boardKey: string | null;
    operation: Name;
    args: NativeOperations[Name]['args'];
  };
}[NativeOperation];

export type NativeAnswer<Value = unknown> =
  | { ok: true; value: Value }
  | {
      ok: false;
      error: string;
      status?: number;
      code?: string;
      /** What the model may do now. */
      recoverable?: true;
      instruction?: string;
    };

/** What was asked for, or the refusal as a failure. */
export function valueIn<Value>(answer: NativeAnswer<Value>): Value {
  if (answer.ok) return answer.value;
  const { error, status, code } = answer;
  throw Object.assign(new Error(error), { status, code });
}

/** `data` is for models to read: see `boardContext`, with the name of the board and its open table. */
export type Inspected = {
  boardKey: string;
  /** What it was before its first save to the cloud, if that was just now. */
  formerKey?: string;
  revision: number;
  /** Of what a model is told: by this, it can say later what it has seen. */
  look?: number;
  /** Names the objects as they are now. */
  state?: string | undefined;
  data: Fields;
};

export type Stretch = {
  /** New records, and of those that the reader knows by the state `known` the first and the last place. */
  records: (object | readonly [from: number, to: number])[];
  /** How many there are of each sort, in their order. */
  counts: [Collection, number][];
  /** Where to read on. */
  next?: number;
};

export type Capture = { content: [{ type: 'image'; mimeType: 'image/png' /** In base64. */; data: string }] };

/** Items tell where they lie: the model may have named no place. */
export type Created = { id: string; name?: string } & Partial<Rect>;

export type Executed = {
  executed: true;
  result: unknown;
  changes: Record<Collection, { created: Created[]; removed: string[]; updated: string[] }>;
  revision: number;
  table?: { enabled: boolean; id?: string; tables: unknown; name?: string; rows?: number; columns?: number };
  /** Takes this change back, as long as nobody has worked on. Empty: nothing of the assistant's can be taken back any more. */
  undoGuard?: string;
};

/** The core's side. Without an answer it fails, and nobody knows whether the board was changed: `isUnknown`. */
export type Native = {
  <Name extends NativeOperation>(
    runId: string,
    boardKey: string | null,
    operation: Name,
    args: NativeOperations[Name]['args'],
  ): Promise<NativeAnswer<NativeOperations[Name]['value']>>;
  /** There is progress: the run's transfers get time again. */
  touch(runId: string): void;
  /** Meanwhile the user looks at files. */
  pause(runId: string): void;
  resume(runId: string): void;
};
