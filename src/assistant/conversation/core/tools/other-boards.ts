// Tools that look at other boards of the account, as far as these share anything.

import { ask } from '../../../../cloud/core/ask.ts';
import { boardRoutes } from '../../../../cloud/routes.ts';
import { demand, isText } from '../../../../model/reading.ts';
import { tableSharingRoutes } from '../../../../tables/routes.ts';
import { folded } from '../../../../text/folded.ts';
import { page, paging, schema, type Tool, text } from './tool.ts';

/**
 * Admits 1 to 64 letters, digits or hyphens in either case: "board-12" passes, while "a/b" and an
 * empty text don't.
 */
const isKey = (value: unknown): value is string => isText(value) && /^[a-z\d-]{1,64}$/i.test(value);

export const searchReferenceRecords: Tool = {
  description:
    'Searches the records that another board explicitly shares with the open one. Take sourceBoard and sourceTable from the referenceSources of inspect_board; ask when they are ambiguous. It answers stable ids, readable names and the approved fields only. Sharing is checked with every call.',
  inputSchema: schema({ sourceBoard: text, sourceTable: text, query: text, ...paging() }, [
    'sourceBoard',
    'sourceTable',
  ]),
  async use({ run, args, at }) {
    // The destination is always the board that is open, never an argument, so the model can't ask
    // on behalf of another board.
    const { boardKey: board } = await at.inspect(run, { only: 'name' });
    const { sourceBoard, sourceTable, query = '' } = args;
    // All of it is checked before the request goes out. The query may be left out, but not be
    // longer than 200 characters.
    demand(
      isKey(board) && isKey(sourceBoard) && isKey(sourceTable) && isText(query, 200),
      'Choose the current destination and an explicitly shared source board/table.',
    );
    const shared = await ask(at.api, tableSharingRoutes.shared, {
      board,
      query: { board: sourceBoard, table: sourceTable },
    });
    const { id, name, columns, rows } = shared.table;
    // The first column serves as the name. Without columns or a value the name is empty, which the
    // answer shows as "Untitled"; the search still runs over the empty name.
    const nameOf = (row: (typeof rows)[number]) => String(row.values[columns[0]?.id ?? ''] ?? '');
    const matches = rows.filter((row) => folded(nameOf(row)).includes(folded(query)));
    // Without a limit 50 records come, though up to 100 may be asked for. Of 120 matches, the
    // first page has 50 and names 50 as the next offset; from offset 100 the last 20 come with
    // null.
    const { entries, ...rest } = page(matches, args, 50);
    return {
      ...{ sourceBoard, sourceBoardName: shared.sourceBoardName, sourceRevision: shared.revision },
      table: { id, name, columns },
      records: entries.map((row) => ({
        ...{ id: row.id, name: nameOf(row) || 'Untitled', values: row.values },
        ...(row.displayValues && { displayValues: row.displayValues }),
      })),
      ...rest,
    };
  },
};

export const listBoards: Tool = {
  description:
    'Lists the boards that the account can access, with ids, names, owners, visibility and access, to identify the one that the user has named. Ask when a name is ambiguous. It grants no access.',
  inputSchema: schema({ query: text, ...paging() }),
  async use({ args, at }) {
    const { query = '' } = args;
    demand(isText(query, 150), 'Use a board-name search of up to 150 characters.');
    // The three lists are asked for at once. If one request fails, the whole tool fails, rather
    // than showing a part as if it were everything.
    const lists = await Promise.all(
      (['mine', 'team', 'invited'] as const).map((view) =>
        ask(at.api, boardRoutes.boards, { query: { view, q: query } }),
      ),
    );
    // One that several lists have stands where the first has it.
    const boards = new Map(lists.flatMap((list) => (list.boards ?? []).map((board) => [board.id, board] as const)));
    // Paging comes after the lists are merged, so total and nextOffset count each board once. For
    // a board in several lists, the entry shown is that of the last one, though its place is that
    // of the first.
    const { entries, ...rest } = page([...boards.values()], args);
    return { boards: entries, ...rest };
  },
};
