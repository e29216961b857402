// What the parts of the assistant share in the core.

import type { AccountEvents } from '../../cloud/core/account-events.ts';
import type { Api } from '../../cloud/core/api.ts';
import type { Session } from '../../cloud/core/session.ts';
import type { ReadUnseen } from '../../media/core/unseen-reader.ts';
import type { Host, HostWindow } from '../../platform/host.ts';
import type { SurfaceNews, WorkNews } from '../bridge.ts';
import type { AssistantProgress, ImportService } from '../imported.ts';
import type { Native } from '../native.ts';
import type { ProviderKeys } from './provider-keys.ts';

export type AssistantParts = {
  host: Host;
  /** The folder of the built application. */
  app: string;
  profile: string;
  session: Session;
  events: AccountEvents;
  /** The board's window. */
  getWindow(): HostWindow;
  /** Has a page that nobody sees read a file. */
  read: ReadUnseen;
  /** The panel before this assistant, which answers on the same channel. */
  earlier(core: AssistantCore): EarlierPanel;
};

/** What everything of the assistant shares. */
export type AssistantCore = {
  host: Host;
  profile: string;
  api: Api;
  native: Native;
  keys: ProviderKeys;
  getOwner(): Promise<string>;
  tell(news: AssistantProgress | SurfaceNews | WorkNews): void;
  getImports(): Promise<ImportService>;
  /** Today's conversation is at work. */
  isConversing(): boolean;
  /** Files are on their way to the board or away from it. */
  isTransferring(): boolean;
  /** What has come or gone stays; nothing more follows. */
  stopTransfer(): void;
};

export type EarlierPanel = {
  handlers: Readonly<Record<string, (data: never) => unknown>>;
  /** The request that it is working on. */
  run(): string | undefined;
};
