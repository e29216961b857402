// What the board's page asks the core about hosted boards, through `board.collaborate(action, data)`, and what it hears of
// the one that it shows.

import type { BoardLoad } from '../boards/board-files.ts';
import type { News } from '../cloud/live.ts';
import type { Change, Shared } from '../model/changes.ts';
import type { Asset } from '../model/scene.ts';
import type { HostMessage, Member, StoredMedium } from './wire.ts';

export type HostedBoard = {
  id: string;
  name: string;
  revision: number;
  scene: Shared;
  assets: Asset[];
  member: Member;
  /** This computer hosts it. */
  hosting: boolean;
  /** The host was started for it, so nobody else is there. */
  isNewHost?: boolean;
  /** The user's own board that was shared, as it lies in his file: with its tables, and whatever else others don't get. */
  own?: BoardLoad;
  /** How the host had that board when the user left it: only what others have changed since is new to him. */
  base?: Shared | undefined;
};

export type HostingActions = {
  /** Hosts the open board: it begins empty, and gets all that lies on it as the first edit. */
  host(data: { name: string; user: string }): HostedBoard;
  /** These answer nothing when the user keeps the board that is open. */
  join(data: { name: string; code: string }): HostedBoard | null;
  resume(): HostedBoard | null;
  /** Fails for a medium that the host doesn't take. */
  admit(data: string): true;
  /** The names of those on the board that the open one is already, if it was hosted from here before. */
  known(): string[] | null;
  /** Which of these pairs are the same medium. Files get new ids whenever their board is opened. */
  same(data: readonly (readonly [own: string, hosted: string])[]): [own: string, hosted: string][];
  /** Makes a recovery copy of the user's own file, before what others did takes its place. */
  keepOwn(): true;
  publish(data: { id: string; changes: readonly Change[] }): { id: string };
  /** Answers once the host has the medium. */
  bring(data: string): true;
  /** Fetches a medium again. */
  retry(data: string): true;
  /** Media that are in view come first. */
  look(data: readonly string[]): true;
  /** `server` is the address that others reach the host at. Answers the code for one person. */
  invite(data: { server: string; role: string }): string;
  storage(): StoredMedium[];
  /** Removes media that nothing shows. */
  cleanup(data: readonly string[]): { removed: number };
  leave(): true;
  /** Ends the host, for everybody. */
  stop(): true;
};

export type HostingEvent =
  /** `refusal`: why what the user has done last was taken back, or waits. */
  | ({ type: 'snapshot'; assets: Asset[]; refusal?: string | undefined } & News)
  | { type: 'media'; assets: Asset[] }
  | Extract<HostMessage, { type: 'removed' | 'presence' | 'cursor' | 'error' }>
  | { type: 'offline'; error: string };
