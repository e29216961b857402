// Every route of the online service: where it is, what is sent there and what is answered. A row arrives together
// with its handler in src/<subject>/service, which `on` registers; the application calls it with `ask`.

import { type Bytes, get, patch, post, put, remove } from '../bridge/route.ts';
import type { CallServer, DirectCall, Participant } from '../calls/calls.ts';
import type { Conversation } from '../chat/conversations.ts';
import type { Attachment, MessagePage, NewMessage } from '../chat/messages.ts';
import type { Presence, Report } from '../chat/presence.ts';
import type { Change, Shared } from '../model/changes.ts';
import type { MemberNotification } from '../people/notification.ts';
import type { NewTask, Task } from '../people/task.ts';
import type { BugReport, Platform } from '../reports/report.ts';
import type { GuestNews, GuestWords } from '../review/links/guests.ts';
import type { OperationResult, Thread, ThreadOperation } from '../review/links/threads.ts';
import type { ListedReview, ReviewFolder, SnapshotItem } from '../review/published.ts';
import type {
  Catalog,
  NewGrant,
  OutsideLink,
  SharedTable,
  TableGrant,
  TableState,
  Transacted,
  Transaction,
} from '../tables/changes/requests.ts';
import type { WorkPolicy } from '../tables/records/work-policy.ts';
import type { Assignments, BoardAccess, InvitedBoard, TestUsers } from '../test-users/test-user.ts';

/** Answers that nobody reads. */
export type Done = Record<string, never>;

export type Identity = {
  user: {
    id: string;
    name: string;
    display_name: string;
    email: string;
    avatar: string;
    role: 'owner' | 'member';
    isTest: boolean;
    isWorkspaceOwner: boolean;
  };
  isWorkspaceOwner: boolean;
  canCreateBoards: boolean;
  team: { name: string };
};

export type Profile = {
  id: string;
  name: string;
  /** A data URL; empty without a picture. */
  avatar: string;
  email: string;
  website: string;
  /** JSON text of names and addresses. */
  socials: string;
};
/** What a member may change of himself; what is left out stays. */
export type ProfileFields = Partial<Omit<Profile, 'id'>>;

export const accountRoutes = {
  startPairing: post('/auth/desktop/start')<{ answer: { id: string; displayCode: string; verifier: string } }>(),
  /** Without `token` until the sign-in has been confirmed in the browser. */
  pollPairing: post('/auth/desktop/poll')<{ body: { id: string; verifier: string }; answer: { token?: string } }>(),
  /** Ends the session of the token that it comes with. */
  signOut: remove('/api/session')<{ answer: Done }>(),
  me: get('/api/me')<{ answer: Identity }>(),
  profile: get('/api/profile')<{ answer: { profile: Profile } }>(),
  changeProfile: put('/api/profile')<{ body: ProfileFields; answer: Done }>(),
};

export type Visibility = 'private' | 'team';
/** What somebody may do on a board. Members who only edit what is assigned to them count as viewers here. */
export type Access = 'owner' | 'editor' | 'viewer';
export type ListedBoard = { id: string; name: string; visibility: Visibility; access: Access };
export type BoardView = 'mine' | 'team' | 'invited';

export const boardRoutes = {
  /** The one visited last comes first. */
  boards: get('/api/boards')<{ query: { view?: BoardView; q?: string }; answer: { boards: ListedBoard[] } }>(),
  createBoard: post('/api/boards')<{
    body: { name: string; visibility: Visibility };
    answer: { board: { id: string } };
  }>(),
  board: get('/api/boards/:board')<{
    answer: { board: { id: string; name: string; access: Access; owner_id: string } };
  }>(),
  visit: post('/api/boards/:board/visit')<{ answer: Done }>(),
  /** The archive as it was uploaded, with `X-Scene-Revision`; status 204 while there is none. */
  scene: get('/api/boards/:board/scene')<{ answer: Bytes }>(),
};

/** One line of JSON for each event; see src/service/streams.ts. */
export const eventRoutes = {
  /** Of a place where people meet: `:kind` is "boards" or "conversations". */
  place: get('/api/:kind/:place/chat/events')<{ answer: Bytes }>(),
  /** What the caller has to read anew, wherever it happened. */
  account: get('/api/events')<{ answer: Bytes }>(),
};

/** A file on a live board; the extension has its dot. */
export type BoardMedium = { id: string; name: string; extension: string; size: number };

export const boardMediaRoutes = {
  /** `ready` when the bytes needn't be sent. */
  declare: post('/api/boards/:board/canvas/assets')<{ body: BoardMedium; answer: { ready: boolean } }>(),
  medium: get('/api/boards/:board/canvas/assets/:medium')<{ answer: Bytes }>(),
};

/**
 * What the service says of a live board: all of it, or what is new since a revision. Of the media it names those that
 * came with this and whose bytes it has.
 */
export type LiveState = {
  revision: number;
  access: Access;
  assets: BoardMedium[];
  /** Those that somebody is still sending. */
  arriving: BoardMedium[];
  /** The service has gone back to a copy from before the revision that the caller has. */
  isOlder?: true;
} & ({ scene: Shared } | { since: number; changes: readonly Change[] });
export type LiveAnswer =
  /** The board is still kept as an archive. */
  { initialized: false; access: Access } | { unchanged: true; access: Access } | ({ initialized: true } & LiveState);

/** Whoever names the revision that he has as `since` gets only what is new, where the service still knows it. */
export const liveRoutes = {
  live: get('/api/boards/:board/canvas')<{ query: { revision?: string; since?: string }; answer: LiveAnswer }>(),
  /** Makes a live board of an archive; `archiveRevision` is 0 for a new board. */
  goLive: post('/api/boards/:board/canvas/init')<{
    body: { scene: unknown; archiveRevision: number };
    answer: LiveAnswer;
  }>(),
  /** A list of changes counts once, however often it comes. */
  change: post('/api/boards/:board/canvas/ops')<{
    body: { id: string; changes: readonly Change[]; since?: number };
    answer: LiveAnswer;
  }>(),
};

/** The project tables of a board. */
export const tableRoutes = {
  feature: get('/api/features/project-table')<{ answer: { enabled: boolean } }>(),
  catalog: get('/api/boards/:board/tables')<{ answer: Catalog }>(),
  /** Prepares the board for tables, if nobody has yet. */
  open: post('/api/boards/:board/tables/bootstrap')<{ answer: Catalog }>(),
  /** With `relations` 0 it comes without the tables that it reads. */
  table: get('/api/boards/:board/tables/:table')<{ query: { relations?: '0' | undefined }; answer: TableState }>(),
  /** The same body counts once, however often it comes. */
  transaction: post('/api/boards/:board/tables/transaction')<{ body: Transaction; answer: Required<Transacted> }>(),
  setPolicy: post('/api/boards/:board/table-work/:table')<{ body: WorkPolicy; answer: Done }>(),
  removePolicy: remove('/api/boards/:board/table-work/:table')<{ answer: Done }>(),
};

/** What boards let each other read of their tables. `:board` is the one that is open. */
export const tableSharingRoutes = {
  grants: get('/api/boards/:board/reference-grants')<{ answer: { grants: TableGrant[] } }>(),
  grant: post('/api/boards/:board/reference-grants')<{ body: NewGrant; answer: { id: string } }>(),
  revoke: remove('/api/boards/:board/reference-grants/:grant')<{ answer: Done }>(),
  shared: get('/api/boards/:board/table-references')<{
    query: { board: string; table: string };
    answer: SharedTable;
  }>(),
  impact: get('/api/boards/:board/table-reference-impact')<{
    query: { table: string };
    answer: { effects: OutsideLink[] };
  }>(),
};

/** Pictures in tables: kept for their board, and named by its tables. */
export const tableImageRoutes = {
  /** For a field of a record. */
  add: post('/api/boards/:board/tables/:table/records/:record/photos')<{
    query: { uploadOnly: '1'; field: string };
    body: Bytes;
    answer: { id: string };
  }>(),
  addToSection: post('/api/boards/:board/tables/:table/sections/:section/images')<{
    query: { uploadOnly: '1' };
    body: Bytes;
    answer: { id: string };
  }>(),
  image: get('/api/boards/:board/tables/:table/records/:record/photos/:image')<{ answer: Bytes }>(),
  sectionImage: get('/api/boards/:board/tables/:table/sections/:section/images/:image')<{ answer: Bytes }>(),
};

/** A table's schedule, for calendar applications. */
export const calendarRoutes = {
  /** Ends an earlier address of the table. */
  subscribe: post('/api/boards/:board/table/calendar')<{
    body: { tableId: string; startColumn: string; endColumn?: string };
    answer: { url: string };
  }>(),
  /** Without `tableId`, of all tables. */
  unsubscribe: remove('/api/boards/:board/table/calendar')<{ query: { tableId?: string }; answer: Done }>(),
  /** For everybody who has the address. */
  calendar: get('/calendar/:feed')<{ answer: Bytes }>(),
};

export const uploadRoutes = {
  /** Further fields belong to the kind. */
  startUpload: post('/api/media-uploads')<{
    body: { kind: string; target: string; size: number } & Record<string, unknown>;
    answer: { id: string; partSize: number };
  }>(),
  /** Parts count from 1; all but the last have the size that was answered. */
  uploadPart: put('/api/media-uploads/:upload/:part')<{ body: Bytes; answer: Done }>(),
  /** Answers what the kind says. */
  completeUpload: post('/api/media-uploads/:upload/complete')<{ answer: Record<string, unknown> }>(),
  cancelUpload: remove('/api/media-uploads/:upload')<{ answer: Done }>(),
};

/** Only for the owner of the workspace, but for the last two, which test users ask in their own name. */
export const testUserRoutes = {
  all: get('/api/test-users')<{ answer: TestUsers }>(),
  /** Makes the six, if there are none. */
  create: post('/api/test-users')<{ body: object; answer: TestUsers }>(),
  setMembership: post('/api/test-users/:user/membership')<{
    body: { boardId: string; role: BoardAccess };
    answer: Done;
  }>(),
  inbox: get('/api/test-users/:user/inbox')<{ answer: { notifications: MemberNotification[] } }>(),
  read: post('/api/test-users/:user/read')<{ body: { id: string; unread?: boolean }; answer: Done }>(),
  /** A sign-in as that test user. */
  view: post('/api/test-users/:user/view')<{
    body: object;
    answer: { user: { id: string; name: string; avatar: string }; token: string };
  }>(),
  assignments: get('/api/test-users/self/assignments')<{ answer: Assignments }>(),
  boards: get('/api/test-users/self/boards')<{ answer: { boards: InvitedBoard[] } }>(),
};

export const reportRoutes = {
  send: post('/api/bug-reports')<{ body: BugReport & Platform; answer: { id: string } }>(),
};

export const usageRoutes = {
  alerts: get('/api/admin/usage/alerts')<{ answer: { alerts: { id: string; message: string }[] } }>(),
};

/** Who may open a board, and who is on it now. */
export const peopleRoutes = {
  members: get('/api/boards/:board/social/members')<{ answer: { members: Profile[]; me: string } }>(),
  /** The caller is among them. */
  presence: post('/api/boards/:board/social/presence')<{ body: Report; answer: { people: Presence[] } }>(),
  /** Of somebody who may open the board; without `user`, one's own. */
  profile: get('/api/boards/:board/social/profile')<{ query: { user?: string }; answer: { profile: Profile } }>(),
  inviteToCall: post('/api/boards/:board/social/invite-call')<{ body: { users: readonly string[] }; answer: Done }>(),
};

/** What members ask each other to look at or to do. */
export const taskRoutes = {
  /** The newest first. */
  tasks: get('/api/boards/:board/tasks')<{ answer: { tasks: Task[] } }>(),
  /** The same `id` is the same task, and gets what is new in it. */
  save: post('/api/boards/:board/tasks')<{ body: NewTask; answer: Done }>(),
  setCompleted: patch('/api/boards/:board/tasks/:task')<{ body: { completed: boolean }; answer: Done }>(),
};

export const notificationRoutes = {
  /** Of all boards, the newest first. `me` is the account that they are for. */
  notifications: get('/api/notifications')<{ answer: { me: string; notifications: MemberNotification[] } }>(),
  read: post('/api/notifications/read')<{ body: { id: string; unread?: boolean }; answer: Done }>(),
};

/** The workspace's own emoji; pictures are data addresses of a PNG. */
export const emojiRoutes = {
  all: get('/api/custom-emoji')<{ answer: { items: { name: string }[] } }>(),
  add: post('/api/custom-emoji')<{ body: { name: string; image: string }; answer: Done }>(),
  image: get('/api/custom-emoji/:name')<{ answer: { image: string } }>(),
};

/** Messages, on boards and in conversations alike: `:kind` is "boards" or "conversations". */
export const chatRoutes = {
  /** The newest ones, or those before that `seq`; with `thread`, the replies to that message alone. */
  messages: get('/api/:kind/:place/chat')<{
    query: { thread?: string | undefined; before?: string | undefined };
    answer: MessagePage;
  }>(),
  /** A message counts once, however often it comes. */
  send: post('/api/:kind/:place/chat/messages')<{ body: NewMessage; answer: Done }>(),
  edit: patch('/api/:kind/:place/chat/messages/:message')<{ body: { text: string }; answer: Done }>(),
  remove: remove('/api/:kind/:place/chat/messages/:message')<{ answer: Done }>(),
  react: post('/api/:kind/:place/chat/reactions/:message')<{
    body: { emoji: string; remove: boolean };
    answer: Done;
  }>(),
  typing: post('/api/:kind/:place/chat/typing')<{ answer: Done }>(),
  /** Then the file is uploaded, with the attachment as its target. */
  attach: post('/api/:kind/:place/chat/files')<{
    body: { name: string; size: number };
    answer: { file: Attachment };
  }>(),
  file: get('/api/:kind/:place/chat/files/:file')<{ answer: Bytes }>(),
  /** The key for GIF search, which the workspace's owner sets; empty without one. */
  gifKey: get('/api/:kind/:place/chat/giphy')<{ answer: { key: string; canConfigure: boolean } }>(),
  setGifKey: put('/api/:kind/:place/chat/giphy')<{ body: { key: string }; answer: Done }>(),
};

export const conversationRoutes = {
  /** `pictures` stands for those of all members. Whoever names the same gets none. `online` are the ids of all who are there now. */
  inbox: get('/api/conversations')<{
    query: { pictures?: string };
    answer: { me: string; conversations: Conversation[]; pictures: string; online: string[] };
  }>(),
  people: get('/api/conversations/people')<{
    query: { q?: string };
    answer: { people: { id: string; name: string; avatar: string }[] };
  }>(),
  /** With one person, finds the conversation that there is. */
  create: post('/api/conversations')<{
    body: { users: readonly string[]; name: string };
    answer: { conversation: { id: string } };
  }>(),
  members: get('/api/conversations/:conversation/members')<{ answer: { members: Profile[]; me: string } }>(),
  /** Without `user`, the caller's own. */
  profile: get('/api/conversations/:conversation/profile')<{
    query: { user?: string | undefined };
    answer: { profile: Profile };
  }>(),
  rename: put('/api/conversations/:conversation/name')<{ body: { name: string }; answer: { name: string } }>(),
  /** All up to that message has been read. */
  read: post('/api/conversations/:conversation/read')<{ body: { seq: number }; answer: Done }>(),
  leave: post('/api/conversations/:conversation/leave')<{ answer: Done }>(),
};

/** Links by which guests see files of a board and comment on them. These are for the account that published them. */
export const reviewRoutes = {
  /** Newest first. */
  reviews: get('/api/reviews')<{ answer: { reviews: ListedReview[] } }>(),
  /** Nobody sees it until it is published. */
  createReview: post('/api/reviews')<{
    body: { title: string; folders: readonly ReviewFolder[]; items: readonly SnapshotItem[] };
    answer: { review: { id: string } };
  }>(),
  publish: post('/api/reviews/:review/publish')<{ answer: { url: string; expires_at: number } }>(),
  revoke: post('/api/reviews/:review/revoke')<{ answer: Done }>(),
  /** Also of links that have ended. */
  comments: get('/api/reviews/:review/comments')<{ answer: { comments: Thread[] } }>(),
  changeThreads: post('/api/reviews/:review/threads')<{
    body: { operations: readonly ThreadOperation[] };
    answer: { results: OperationResult[]; comments: Thread[] };
  }>(),
};

/** For everybody who has the link. */
export const guestRoutes = {
  page: get('/review/:link')<{ answer: Bytes }>(),
  /** Files count from 0. */
  medium: get('/review/:link/media/:file')<{ answer: Bytes }>(),
  still: get('/review/:link/stills/:file')<{ answer: Bytes }>(),
  news: get('/review/:link/threads')<{ query: { since: string }; answer: GuestNews }>(),
  say: post('/review/:link/threads')<{ body: GuestWords; answer: Done }>(),
};

type Client = { clientId: string };

/** A board has one call. Each window that takes part names itself by an id of its own. */
export const callRoutes = {
  boardCall: get('/api/boards/:board/call')<{ answer: { participants: Participant[]; enabled: boolean } }>(),
  join: post('/api/boards/:board/call/join')<{
    body: Client;
    answer: { name: string; token: string; canEnd: boolean; servers?: CallServer[] };
  }>(),
  /** Every 20 seconds. */
  heartbeat: post('/api/boards/:board/call/heartbeat')<{ body: Client; answer: Done }>(),
  leave: post('/api/boards/:board/call/leave')<{ body: Client; answer: Done }>(),
  /** For everybody. */
  end: post('/api/boards/:board/call/end')<{ answer: Done }>(),
  /** What a seat hears of the others (`SeatNews`); `after` is the number of the last signal that came. */
  seatEvents: get('/api/call-seats/:seat/events')<{ query: { after?: string }; answer: Bytes }>(),
  /** Passed on as it is. */
  signal: post('/api/call-seats/:seat/signals')<{ body: { to: string; signal: unknown }; answer: Done }>(),
};

/** Calls from person to person. */
export const directCallRoutes = {
  calls: get('/api/direct-calls')<{ answer: { calls: DirectCall[] } }>(),
  /** The caller chooses the id. */
  start: post('/api/direct-calls')<{ body: { id: string; conversationId: string }; answer: { call: DirectCall } }>(),
  call: get('/api/direct-calls/:call')<{ answer: { call: DirectCall } }>(),
  accept: post('/api/direct-calls/:call/accept')<{ body: Client; answer: { call: DirectCall } }>(),
  join: post('/api/direct-calls/:call/join')<{ body: Client; answer: { token: string; servers?: CallServer[] } }>(),
  heartbeat: post('/api/direct-calls/:call/heartbeat')<{ body: Client; answer: Done }>(),
  decline: post('/api/direct-calls/:call/decline')<{ body: Client; answer: Done }>(),
  cancel: post('/api/direct-calls/:call/cancel')<{ body: Client; answer: Done }>(),
  end: post('/api/direct-calls/:call/end')<{ body: Client; answer: Done }>(),
};
