// One request of the user while it is worked on, and what it needs of the application.

import type { Api } from '../../../cloud/core/api.ts';
import type { Fields } from '../../../model/reading.ts';
import type { SourceContext } from '../../core/sources/context.ts';
import type { AssistantProgress, ImportService } from '../../imported.ts';
import type { Executed, Native } from '../../native.ts';
import type { sourceInventory } from '../inventory.ts';
import type { MailScan } from '../mail-scan.ts';
import type { Execute } from '../read-failure.ts';
import type { Ask, MailActivity, Warning } from '../requests.ts';
import type { UsedModel } from './provider.ts';
import type { ConversationStore, Permissions } from './store.ts';

export type Parts = {
  native: Native;
  api: Api;
  store: ConversationStore;
  imports: ImportService;
  fetch: typeof fetch;
  progress(news: AssistantProgress): void;
};

/** What is known before anything is asked. */
export type Begun = {
  readonly id: string;
  readonly asked: Ask;
  readonly model: UsedModel;
  /** Aborted when the user stops it. */
  readonly signal: AbortSignal;
  owner: string;
  /** Plans are carried out at once. */
  readonly isLive: boolean;
  /** What the model may know of the board, as it is now. */
  context: Fields;
  /** Set once the request belongs to the conversation, so that its end is written down there. */
  permissions?: Permissions;
  /** What was done on the board. */
  readonly results: Executed[];
};

export type Run = Begun & {
  readonly permissions: Permissions;
  /** The request to the model, without its input. The instructions grow. */
  readonly request: { instructions: string; readonly [field: string]: unknown };
  readonly input: Fields[];
  /** What the user means: where he only says "go ahead", what he asked before. */
  readonly meant: string;
  readonly wantsWidget: boolean;
  /** Files are to be brought, */
  readonly wantsFiles: boolean;
  /** and with them what the project is about. */
  readonly wantsBrief: boolean;
  readonly wantsCrew: boolean;
  readonly inventory: ReturnType<typeof sourceInventory>;
  /** What the model has been given of mails and documents. */
  readonly sources: SourceContext;
  readonly mail: Execute;
  /** Where every mail of a project is read. */
  scan?: MailScan;
  readonly activity: MailActivity[];
  readonly warnings: Warning[];
  /** Folders of Dropbox that are there for certain. */
  readonly folders: Set<unknown>;
  readonly failures: { error: string }[];
  /** By the digest of its actions, what each plan has done. */
  readonly done: Map<string, Executed>;
  reads: number;
  repairs: number;
  /** The next answer has to propose files. */
  mustPropose: boolean;
};

export const stopped = (): Error => new Error('Stopped at your request. Completed actions are preserved.');

export function requireGoing({ signal }: Begun): void {
  if (signal.aborted) throw stopped();
}

/** Looks at the board anew. Where the user doesn't share it, this only proves that it is still the same. */
export async function inspect({ native }: Parts, run: Begun): Promise<void> {
  const answer = await native(run.id, run.asked.boardKey, 'inspect', {});
  if (!answer.ok) throw Object.assign(new Error(answer.error || 'Could not inspect the active board.'), answer);
  if (run.asked.board) run.context = answer.value.data;
}

/** The model's calls of tools in its answer. */
export type Call = { readonly call_id: string; readonly name: string; readonly arguments: string };
export const callsIn = (output: readonly Fields[]): Call[] =>
  output.filter(({ type }) => type === 'function_call') as unknown as Call[];

export const outputOf = ({ call_id }: Call, value: unknown): Fields => ({
  ...{ type: 'function_call_output', call_id },
  output: JSON.stringify(value),
});
