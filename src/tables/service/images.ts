// Pictures in the tables of a board. They stay when no table names them any more: a draft or an undo may do so again.

import { assigned, editor, viewer } from '../../cloud/service/guards.ts';
import { pictureType } from '../../model/picture-type.ts';
import { Refusal } from '../../service/refusal.ts';
import { file, type Reply } from '../../service/reply.ts';
import type { Incoming } from '../../service/request.ts';
import { on, type Subject } from '../../service/subject.ts';
import { holds } from '../field-types.ts';
import { canEditAssigned } from '../records/work-policy.ts';
import { tableImageRoutes } from '../routes.ts';
import { own } from '../table.ts';
import { imageBytes } from '../validation/sizes.ts';
import type { Member } from './catalog.ts';
import { currentTable, tableList } from './stored-tables.ts';

const folder = 'table-images';
const tables = [
  `CREATE TABLE table_images (
     id TEXT PRIMARY KEY, board TEXT NOT NULL REFERENCES boards, type TEXT NOT NULL, added_at INTEGER NOT NULL
   ) WITHOUT ROWID;`,
];

export const tableImages: Subject = {
  name: 'table images',
  tables,

  // The files go before the rows. If dropping one fails, the rows are still there, and the next
  // run finds the same pictures again; the other order would leave files that nothing names.
  async tidy({ store, files }) {
    const isErased = 'board IN (SELECT id FROM boards WHERE erased_at IS NOT NULL)';
    const gone = store.all<{ id: string }>(`SELECT id FROM table_images WHERE ${isErased}`);
    for (const { id } of gone) await files.drop(folder, id);
    if (gone.length) store.run(`DELETE FROM table_images WHERE ${isErased}`);
  },

  handlers: ({ store, files, now }) => {
    // Both upload routes end here. The type is read from the bytes themselves and stored, and show
    // later serves the picture with it.
    async function keep({ board, bytes, newId: id }: Member & Pick<Incoming, 'bytes'> & { newId: string }) {
      const image = await bytes(imageBytes);
      const type = pictureType(image);
      if (!type) throw new Refusal(400, 'Choose PNG, JPEG, WebP or GIF images up to 10 MiB.');
      // An upload repeated under the same id is answered like the first, without a second file or
      // a failed insert on the primary key.
      if (store.get('SELECT 1 FROM table_images WHERE id = ?', id)) return { id };
      // The file is written before its row, so a failed write leaves no row that promises a
      // missing picture.
      await files.put(image, folder, id);
      store.run('INSERT INTO table_images VALUES (?, ?, ?, ?)', id, board.id, type, now());
      return { id };
    }

    // The picture's id and the board decide, not the table or record in the path. So a picture can
    // still be shown after its record has dropped it.
    function show(board: string, id: string, message: Incoming['message']): Promise<Reply> {
      const image = store.get<{ type: string }>('SELECT type FROM table_images WHERE id = ? AND board = ?', id, board);
      if (!image) throw new Refusal(404, 'This image is not on this board.');
      return file(files.path(folder, id), image.type, { message });
    }

    /** A record may be so new that only its author has it; but then it isn't assigned to anybody yet. */
    function isAssigned({ account, board }: Member, table: string, record: string, field: string | undefined): boolean {
      // It goes by the stored table, not by anything the caller sends about the record. A missing
      // table, record, picture field or policy each makes the answer false.
      const stored = currentTable(store, board.id, table)?.table;
      const row = stored?.rows.find(({ id }) => id === record);
      const column = stored?.columns.find(({ id, type }) => id === field && holds(type) === 'pictures');
      const policy = own(tableList(store, board.id).policies, table);
      return !!row && !!column && canEditAssigned(row, column, policy, account.id);
    }

    return [
      on(tableImageRoutes.add, assigned, (who) => {
        const { path, query } = who;
        // Only the assigned role is held to its own records. For others who pass the guard the
        // record is not looked up, so they can add a picture to one that is not stored yet.
        if (who.role === 'assigned' && !isAssigned(who, path.table, path.record, query.field))
          throw new Refusal(403, 'You can add images only to records that are assigned to you.');
        return keep(who);
      }),
      on(tableImageRoutes.addToSection, editor, keep),
      on(tableImageRoutes.image, viewer, ({ board, path, message }) => show(board.id, path.image, message)),
      on(tableImageRoutes.sectionImage, viewer, ({ board, path, message }) => show(board.id, path.image, message)),
    ];
  },
};
