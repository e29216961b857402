// The emoji that members have added to the workspace.

import { member } from '../../cloud/service/guards.ts';
import { Pace } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { on, type Subject } from '../../service/subject.ts';
import { isEmojiName, largestPicture, largestSide } from '../custom-emoji.ts';
import { emojiRoutes } from '../routes.ts';

/**
 * Lists names alone; the bytes of a picture are asked for by its name. Adding checks name and
 * picture before it takes from the pace, so a malformed request costs the member nothing.
 */
export const emoji: Subject = {
  name: 'emoji',
  tables: [
    `CREATE TABLE custom_emoji (
       name TEXT PRIMARY KEY, image BLOB NOT NULL, added_by TEXT NOT NULL, added_at INTEGER NOT NULL
     ) WITHOUT ROWID`,
  ],
  handlers({ store, now }) {
    const pace = new Pace();
    return [
      on(emojiRoutes.all, member, () => ({
        items: store.all<{ name: string }>('SELECT name FROM custom_emoji ORDER BY name'),
      })),
      on(emojiRoutes.image, member, ({ path }) => {
        const found = store.get<{ image: Buffer }>('SELECT image FROM custom_emoji WHERE name = ?', path.name);
        if (!found) throw new Refusal(404, 'This emoji is no longer there.');
        return { image: `data:image/png;base64,${found.image.toString('base64')}` };
      }),
      on(emojiRoutes.add, member, async ({ account, body }) => {
        // Four letters stand for three bytes.
        const { name, image } = await body(largestPicture * 1.5);
        if (!isEmojiName(name))
          throw new Refusal(400, 'Name it with 1 to 40 small letters, digits, "_" or "-".', { about: 'name' });
        const picture = readPicture(image);
        // Everybody has them in the picker, and nobody can take one away.
        pace.take(account.id, now());
        // Sending the same name and bytes again updates the row with its own picture, which counts
        // as one change, so a repeat succeeds and keeps the first added_by. Other bytes fail the
        // WHERE, leave changes at 0 and end in the 409.
        const { changes } = store.run(
          'INSERT INTO custom_emoji VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET image = image WHERE image = excluded.image',
          name,
          picture,
          account.id,
          now(),
        );
        if (!changes) throw new Refusal(409, 'An emoji of this name is there already.', { about: 'name' });
        return {};
      }),
    ];
  },
};

/** Everybody's application shows it: so it must be what it says. */
function readPicture(address: unknown): Buffer {
  // What isn't a string of this form leaves coded undefined; the buffer is then empty and the
  // length check below refuses it.
  const [, coded] = /^data:image\/png;base64,([a-z0-9+/=]+)$/i.exec(typeof address === 'string' ? address : '') ?? [];
  const picture = Buffer.from(coded ?? '', 'base64');
  // The size sits in the header chunk, width at byte 16 and height at byte 20, so a shorter buffer
  // must be ruled out before reading.
  const isPng = picture.length > 24 && picture.subarray(0, 8).equals(Buffer.from('89504e470d0a1a0a', 'hex'));
  const [width, height] = isPng ? [picture.readUInt32BE(16), picture.readUInt32BE(20)] : [0, 0];
  // A width of 0 also stands for what is no PNG.
  if (!width || width !== height || width > largestSide || picture.length > largestPicture)
    throw new Refusal(400, `Use a square PNG up to ${largestSide} × ${largestSide}.`, { about: 'image' });
  return picture;
}
