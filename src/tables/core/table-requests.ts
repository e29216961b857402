// Answers what the board's page asks about project tables while a team board is open. The tables are with the online
// service; what the page hasn't saved yet is kept here.

import type { TeamBoard } from '../../boards/core/open-board.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { unreachable } from '../../cloud/core/cloud-fetch.ts';
import { boardRoutes } from '../../cloud/routes.ts';
import type { Handlers } from '../../core/answers.ts';
import type { SourceAnswers } from '../../imports/core/source-requests.ts';
import type { ImportRequests } from '../../imports/requests.ts';
import { registerFiles } from '../../media/core/import-files.ts';
import { mediaExtensions } from '../../media/media-types.ts';
import { fields, isList } from '../../model/reading.ts';
import type { Dialogs } from '../../platform/host.ts';
import type { TableActions, TeamAction, TeamRequests } from '../changes/requests.ts';
import { calendarRoutes, tableRoutes, tableSharingRoutes } from '../routes.ts';
import { transactionBytes } from '../validation/sizes.ts';
import type { DraftFiles } from './draft-files.ts';
import { tableImages } from './image-requests.ts';
import { KnownTables } from './known-tables.ts';

/**
 * What tableActions works with. teamBoard is a function because the open board can change while a
 * request is under way: it is asked anew at each check, also after a wait.
 */
export type TableGateway = {
  readonly api: Api;
  /** The team board that the page shows. */
  teamBoard(): TeamBoard | undefined;
  readonly drafts: DraftFiles;
  /**
   * Serves the open board only. If it is left out, tableActions makes one of its own.
   */
  readonly known?: KnownTables;
  readonly dialogs: Dialogs;
  /**
   * Without it, no import action is among the handlers that tableActions returns.
   */
  readonly imports?: SourceAnswers;
};

/**
 * The mapped type makes the compiler ask for an answer to each team action that isn't an import.
 * The `& {}` takes undefined out of the data, as take hands over an object in every case.
 */
type Answers = {
  readonly [Action in Exclude<TeamAction, keyof ImportRequests>]: (
    board: string,
    data: Parameters<TeamRequests[Action]>[0] & {},
  ) => Promise<ReturnType<TeamRequests[Action]>>;
};

/**
 * Builds the answers and puts take in front of each. What is known of the tables and the accounts
 * lives in this closure, so it lasts as long as the handlers returned here.
 */
export function tableActions(gateway: TableGateway): Handlers<TableActions> {
  const { api, teamBoard, drafts, dialogs, imports, known: ofOpen = new KnownTables() } = gateway;
  const ofOthers = new KnownTables();
  /** Of the open board alone, more has to be known than what its page asks for. */
  const known = (board: string): KnownTables => (teamBoard()?.id === board ? ofOpen : ofOthers);
  const images = tableImages(api, dialogs);
  /** By board, the account in whose name the service has answered. The drafts of others stay closed. */
  const accounts = new Map<string, string>();

  // These rely on take: it has already checked the board, and has split its id from the data.
  const answers: Answers = {
    enabled: async () => true,
    async 'tables-list'(board) {
      // The known tables are looked up again once the service has answered. If the board was left
      // meanwhile, ofOthers hears the answer and not ofOpen.
      const list = await ask(api, tableRoutes.catalog, { board, query: { since: known(board).since(board) } });
      return known(board).hearList(board, list);
    },
    'tables-bootstrap': (board) => ask(api, tableRoutes.open, { board }),
    async 'tables-get'(board, { tableId, relations }) {
      // Only an explicit false leaves the relations out; with undefined the query has no such key.
      const query = { since: known(board).since(board), ...(relations === false && { relations: '0' as const }) };
      const state = await ask(api, tableRoutes.table, { board, table: identifier(tableId), query });
      return known(board).hearTable(board, state);
    },
    async 'tables-transaction'(board, { payload }) {
      // Encoded once, so that the bytes measured are the bytes sent. Bytes count, not characters:
      // an "é" in a cell takes two.
      const body = Buffer.from(JSON.stringify(payload));
      if (body.length > transactionBytes)
        throw refusal(
          413,
          'This atomic change exceeds 8 MB. Split it into smaller changes; your local draft is preserved.',
        );
      const headers = { 'Content-Type': 'application/json' };
      const answer = await ask(api, tableRoutes.transaction, { board, body }, { headers });
      // Whatever else answers in the service's place, the change hasn't been stored: it stays a draft, and goes again.
      if (!isList(fields(fields(answer)['catalog'])['tables']))
        throw unreachable(new Error('This is no answer of the online service.'));
      // Stands behind the check of the answer: a payload may count as stored only once the service
      // has confirmed it. The catalog that came with the answer is heard after that.
      known(board).hearStored(board, payload);
      await known(board).hearList(board, { ...answer.catalog, members: answer.members });
      return answer;
    },
    'related-table': (board, { targetBoard, targetTable }) =>
      ask(api, tableSharingRoutes.shared, { board, query: { board: targetBoard, table: targetTable } }),
    'tables-reference-impact': (board, { tableId }) =>
      ask(api, tableSharingRoutes.impact, { board, query: { table: tableId } }),
    'tables-work-policy'(board, { tableId, ...change }) {
      // identifier may throw before there is a promise. As take is async, the page still gets a
      // rejection.
      const place = { board, table: identifier(tableId) };
      // The presence of the key decides, not its value.
      return 'remove' in change
        ? ask(api, tableRoutes.removePolicy, place)
        : ask(api, tableRoutes.setPolicy, { ...place, body: change.config });
    },
    'tables-reference-grants': (board) => ask(api, tableSharingRoutes.grants, { board }),
    'tables-reference-grant': (board, { grant }) => ask(api, tableSharingRoutes.grant, { board, body: grant }),
    'tables-revoke-sharing': (board, { grantId }) => ask(api, tableSharingRoutes.revoke, { board, grant: grantId }),
    // A board can be in more than one of the three lists, and the map keeps it once by id: a and b
    // in the first, b and c in the second give a, b, c. If one list fails, the whole answer fails.
    async 'related-boards'() {
      const views = ['mine', 'team', 'invited'] as const;
      const lists = await Promise.all(views.map((view) => ask(api, boardRoutes.boards, { query: { view } })));
      const found = new Map(lists.flatMap(({ boards }) => boards).map((board) => [board.id, board]));
      return [...found.values()].map(({ id, name, visibility }) => ({ id, name, visibility }));
    },
    'calendar-create': (board, { tableId, startColumn, endColumn }) =>
      ask(api, calendarRoutes.subscribe, { board, body: { tableId, startColumn, ...(endColumn && { endColumn }) } }),
    'calendar-delete': (board, { tableId }) => ask(api, calendarRoutes.unsubscribe, { board, query: { tableId } }),
    'tables-photo-upload': images.upload,
    'tables-photo-read': images.read,
    // The board is remembered before the dialog opens and compared after it closes. They are
    // compared as objects, so teamBoard must return the same object for as long as a board stays
    // open.
    async 'local-file'() {
      const board = teamBoard();
      if (board?.access === 'viewer') throw new Error('This board is view only.');
      const filters = [{ name: 'Media', extensions: mediaExtensions }];
      const paths = await dialogs.open({ title: 'Upload media to table', filters });
      if (teamBoard() !== board) throw new Error('Board changed during import.');
      // When the dialog gives null, that is the answer, and no file is registered.
      return paths && registerFiles(paths, 'Not a local file.');
    },
    // Needs an earlier answer for this board that named the account in `me`, which take has noted.
    // Until then, and for any other account, both reading and writing are refused.
    async 'tables-draft'(board, { accountId, ...request }) {
      // Both are names in the profile.
      if (!isId(accountId) || !isId(board) || accounts.get(board) !== accountId)
        throw new Error('Load the current account’s table catalog before accessing its drafts.');
      if (request.kind === 'read') return drafts.read(accountId, board);
      if (request.kind !== 'write') throw new Error('Invalid draft operation.');
      await drafts.write(accountId, board, request.value);
      return true;
    },
  };

  // Every action passes here, and the order of the checks matters: imports that need no service,
  // then whether the feature is on, then whether the board is known, and only then the work
  // itself.
  async function take(action: TeamAction, { boardId, ...data }: { boardId?: string }): Promise<unknown> {
    // Own keys only, so that a name which every object inherits doesn't pass for an import.
    const isImport = imports && Object.hasOwn(imports, action);
    const doImport = isImport && imports[action as keyof ImportRequests];
    // A board of this computer takes imports without asking the service. What was given up goes without a network, too.
    const isLocal = !teamBoard() && boardId === undefined;
    if (doImport && (isLocal || action === 'source-drop')) return doImport(data as never);
    const isOfTables = action.startsWith('tables-');
    // Actions that start with "tables-" go without this extra request; "related-table" or
    // "calendar-create" cost one each time.
    if (!isOfTables && !(await ask(api, tableRoutes.feature, {})).enabled)
      throw new Error('Project tables are unavailable for this account.');
    // Comes before the check of the board, so it can be asked with none open. It is either true or
    // an error, never false.
    if (action === 'enabled') return true;
    // A board that was left ends what it has to send.
    const isKnown = boardId !== undefined && (teamBoard()?.id === boardId || (isOfTables && accounts.has(boardId)));
    if (!isKnown)
      throw new Error(isOfTables ? 'Open this board before editing its tables.' : 'Open a cloud test board first.');
    if (doImport) return doImport(data as never);
    const value = await answers[action as keyof Answers](boardId, data as never);
    const { me } = fields(value);
    // Noted from any answer that has it; a later one replaces the account, and with it whose
    // drafts are open.
    if (typeof me === 'string') accounts.set(boardId, me);
    return value;
  }

  // Imports are listed too, but a call to them goes through take as well and never straight to
  // their handler.
  const names = Object.keys({ ...answers, ...imports }) as TeamAction[];
  return Object.fromEntries(
    names.map((action) => [action, (data: object = {}) => take(action, data)]),
  ) as unknown as Handlers<TableActions>;
}

/**
 * Has neither dots nor slashes, so it can be part of a path: "plan-1" passes, "../plan" doesn't,
 * nor does an empty text.
 */
const isId = (value: unknown): value is string => typeof value === 'string' && /^[\w-]{1,64}$/.test(value);

function identifier(value: unknown): string {
  if (isId(value)) return value;
  throw new Error('Choose a table.');
}

/**
 * The status travels on the error, so that a caller can tell this refusal from other failures
 * without reading the sentence.
 */
const refusal = (status: number, sentence: string): Error => Object.assign(new Error(sentence), { status });
