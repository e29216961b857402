// The bridge object `board` of the canvas page. A row arrives together with the handler that answers it.

import { type AssistantActions, assistantMembers } from '../assistant/bridge.ts';
import type { PanelActions } from '../assistant/legacy/requests.ts';
import type {
  Autosaved,
  BoardLoad,
  Command,
  RecentBoard,
  Recovery,
  SaveChoice,
  Saved,
  SaveOptions,
  SentDrawings,
} from '../boards/board-files.ts';
import {
  type Actions,
  actions,
  type BridgeObject,
  bulk,
  event,
  filePath,
  plain,
  question,
  request,
  send,
} from '../bridge/bridge.ts';
import type { ImportProgress } from '../bridge/progress.ts';
import { callMembers } from '../calls/bridge.ts';
import { chatMembers, directMembers, unsentMembers } from '../chat/bridge.ts';
import type { ChatSnapshot } from '../chat/snapshot.ts';
import { appearanceMembers } from '../chrome/bridge.ts';
import { liveMembers } from '../cloud/bridge.ts';
import { hostingMembers } from '../hosting/bridge.ts';
import type { ImportResult, PasteResult, RichText } from '../media/incoming.ts';
import type { PdfIntent } from '../media/media-types.ts';
import type { Annotation, Asset, Scene } from '../model/scene.ts';
import { peopleMembers } from '../people/bridge.ts';
import type { ProfileActions } from '../people/requests.ts';
import type { ReportActions } from '../reports/report.ts';
import type { ReviewActions } from '../review/links/requests.ts';
import type { PublishProgress } from '../review/published.ts';
import type { TableActions } from '../tables/changes/requests.ts';
import type { RecordReference, TestUserActions } from '../test-users/test-user.ts';
import { updateMembers } from '../updates/bridge.ts';
import type { WidgetActions } from '../widgets/requests.ts';

type WindowCommand = 'minimize' | 'maximize' | 'close';
/** Bytes used by the application and installed in the computer. */
type Memory = { bytes: number; total: number };

export const boardBridge = {
  ...assistantMembers,
  /** Also for the panel before today's assistant. */
  ai: assistantMembers.ai as Actions<AssistantActions & PanelActions>,
  /** `choice` is for the first save of a board without a file. Answers null when the user cancels. */
  save: bulk<Scene, [as?: boolean, choice?: SaveChoice], Saved | null>('save'),
  /**
   * A board of this computer sends its drawings apart, after the scene's own text: they are most of it, and only what is
   * new has to come along.
   */
  autosave: bulk<Scene, [drawings?: readonly SentDrawings[]], Autosaved>('autosave'),
  saveBoardOptions: request<[], SaveOptions>('save-board-options'),
  /** Fails with the sentence that a save would fail with. */
  validateScene: bulk<Scene, [], true>('validate-scene'),
  /** These answer nothing, null or false, when the user keeps the board that is open. */
  open: request<[], BoardLoad | null>('open'),
  /** Drawings that follow a board, some at a time; null when there are no more. */
  nextDrawings: request<[load: string], Annotation[] | null>('open-drawings'),
  newScene: request<[], boolean>('new'),
  recover: request<[], BoardLoad | null>('recover'),
  /** Copies of boards that something else took the place of, newest first. */
  recoveries: request<[], Recovery[]>('recover-list'),
  /** Is the board that saved itself last nowhere but among these copies? */
  hasUnnamed: request<[], boolean>('recover-unnamed'),
  /** The user has read where to find what was kept. */
  toldKept: send<[]>('recover-told'),
  openRecovery: request<[id: string], BoardLoad | false>('recover-open'),
  ...liveMembers,
  ...hostingMembers,
  recentBoards: request<[], RecentBoard[]>('recent-boards'),
  /** Shows the Home window. With "create", answers the team board that the user makes there, if any. */
  cloudHome: request<[mode?: 'create' | 'people'], string | undefined>('cloud-home'),
  /** Opens a team board; false when the canvas stays as it is. */
  openLinkedBoard: request<[boardId: string], boolean>('chat-open-board'),
  /** The address of the open team board. */
  boardLink: request<[], string>('board-link'),
  /** Shows on Home who may open that board. */
  boardAccess: request<[], void>('cloud-board-access'),
  /** Something has opened on the board, and the user wants to see it. */
  uncover: request<[], void>('uncover-board'),
  /** Shows the user's profile on Home. */
  profile: request<[], void>('cloud-profile'),
  accountProfile: actions<ProfileActions>('account-profile'),
  /** The core is about to take the board away: saves all of it, or fails. */
  onSaveAll: question<undefined, boolean>('save-all'),
  /** Has the core got all that there is to lose? Asked of team boards. */
  onHandedOver: question<undefined, boolean>('handed-over'),
  /** Told on every change of it, and after each board that the page has loaded. */
  dirty: send<[unsaved: boolean | 'view']>('dirty'),
  /** Of media that are to come, those that a board with these others can't hold, each with the reason. */
  beyondRoom: request<[there: string[], coming: string[]], Record<string, string>>('beyond-room'),
  /** Without paths, asks the user. Answers null when that is cancelled. */
  importFiles: request<[paths?: string[]], ImportResult | null>('import'),
  /** For what was dragged here from another program, such as a web page, and lies in no file yet. */
  importDropped: bulk<Blob, [name: string], Asset>('import-dropped'),
  /** `files` are the paths of copied files that the page was given, for systems that tell the core of none. */
  paste: request<[files?: string[]], PasteResult>('paste'),
  /** Small stills of pictures, as data addresses; null for one that has to be loaded by itself. */
  stills: request<[wanted: [assetId: string, fit: number][]], (string | null)[]>('stills'),
  /** Fails for a page of a PDF that would use up the computer. */
  tryPdf: request<[assetId: string, page: number, intent: PdfIntent], void>('try-pdf'),
  /** Answers null when the user cancels. */
  snip: request<[], ImportResult | null>('snip'),
  copyImage: request<[assetId: string], true>('copy-image'),
  /** For a picture that isn't on the board: a data address. */
  copyChatImage: request<[address: string], true>('chat-copy-image'),
  copyRich: request<[data: RichText], true>('assistant-copy'),
  copyAssetFile: request<[assetId: string], true>('copy-asset-file'),
  /** `still` is a PNG data address of a video's frame. Answers false when the user cancels. */
  exportAsset: request<[assetId: string, still?: string], boolean>('export-asset'),
  /** Opens a web or email link outside the application. */
  openLink: request<[address: string], void>('open-link'),
  /** Toggles keep-on-top and answers the new state. */
  pin: request<[], boolean>('pin'),
  window: send<[command: WindowCommand]>('window'),
  fullscreen: request<[on: boolean], void>('window-fullscreen'),
  onFullscreen: event<boolean>('window-is-fullscreen'),
  /** The core moves the window with the pointer from "start" to "stop". */
  dragWindow: send<[action: 'start' | 'move' | 'stop']>('window-drag'),
  ...appearanceMembers,
  memory: plain<[], Memory>('app-memory'),
  /** The page rests after many pictures have come and gone. */
  freeMemory: send<[]>('free-memory'),
  widgets: actions<WidgetActions>('widgets'),
  projectTable: actions<TableActions>('project-table', 'Unknown table operation.'),
  /** How far an import of a table has come, with the `progressId` of its request. */
  onProjectProgress: event<ImportProgress & { id: string }>('project-progress'),
  /** Saves a table as CSV. Answers false when the user cancels. */
  exportTable: request<[table: { name: string; text: string }], boolean>('project-table-export'),
  ...chatMembers,
  ...peopleMembers,
  /** Something new may be heard. */
  onDing: event<null>('notification-ding'),
  ...directMembers,
  ...updateMembers,
  bugReport: actions<ReportActions>('bug-report'),
  /** Home asks for a report. */
  onOpenBugReport: event<null>('open-bug-report'),
  /** What the owner of the workspace has to know, as a sentence. */
  onUsageAlert: event<string>('usage-alert'),
  /**
   * "open" shows the chat's own window, which takes over what it is given, or only goes to that conversation when it is
   * there already; "context" tells it which team board the canvas shows.
   */
  chatWindow: request<
    [action: 'open', snapshot?: ChatSnapshot] | [action: 'context', board: { id: string; name: string } | null],
    void
  >('chat-window-open'),
  /** That window has closed, and this is what it had. */
  onChatWindowReturn: event<ChatSnapshot | null>('chat-window-return'),
  reviewShare: actions<ReviewActions>('review-share'),
  onReviewShareProgress: event<PublishProgress>('review-share-progress'),
  ...callMembers,
  ...unsentMembers,
  filePath: filePath(),
  onCommand: event<Command>('command'),
  onActivity: event<boolean>('activity'),
  /** Somebody has signed in or out, or switched accounts. */
  onTestUserIdentity: event<null>('test-user-identity-ready'),
  testUsers: actions<TestUserActions>('desktop-test-users'),
  /** The view of a test user is about to end: answers false while something is unsaved. */
  onTestUserReturn: question<undefined, boolean>('test-user-return'),
  /** The board that a test user was sent to shows, or why it doesn't. */
  onTestUserBoard: event<{ error?: string }>('test-user-open-board'),
  onTestUserRecord: event<RecordReference>('test-user-open-record'),
};

type BoardBridge = BridgeObject<typeof boardBridge>;
declare global {
  const board: BoardBridge;
}
