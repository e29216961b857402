// Palette cards: notes that show the main colours of the pictures that were selected.

import { samplePalette } from '../../../chrome/page/color-palette.ts';
import { bounds, itemBounds } from '../../../model/layout.ts';
import { requireRoom } from '../../../model/room.ts';
import type { Item } from '../../../model/scene.ts';
import { uid } from '../../../page/ids.ts';
import { toast } from '../../../page/toast.ts';
import { requireEdit } from '../board/access.ts';
import { addItems } from '../board/add-items.ts';
import { assets, scene, thisBoard } from '../board/scene.ts';
import { selectedItems } from '../board/selection.ts';
import { setTool } from '../board/tool.ts';
import { oneAtATime } from './one-at-a-time.ts';

/**
 * A larger selection is refused with a message, not cut down to the first ones.
 */
const mostPictures = 50;

/** Puts a palette card beside the selected pictures. */
export const generatePalette = oneAtATime(async () => {
  requireEdit();
  const pictures = selectedItems().filter(({ type }) => type === 'image');
  if (!pictures.length) return;
  if (pictures.length > mostPictures) throw new Error(`Select up to ${mostPictures} images for one palette.`);
  // Room for the card is asked for before the sampling, so that nobody waits for colours that the
  // board couldn't take.
  requireRoom(scene, { items: 1 });
  const isHere = thisBoard();
  // Measured before the wait: the card goes beside where the pictures lay at the start, even if
  // they are moved meanwhile.
  const { x, y, w } = bounds(pictures.map(itemBounds));

  const addresses = pictures.map(({ assetId }) => assets.get(assetId ?? '')?.url ?? '');
  const { colors, failures } = await samplePalette(addresses, (n, of) => toast(`Sampling colors ${n}/${of}…`));
  if (!isHere()) throw new Error('Board changed. Generate the palette again on the original board.');
  // Asked a second time, since the right to edit may have gone while the colours were sampled.
  requireEdit();
  if (!colors.length) throw new Error('No readable opaque colors found in the selected images.');

  const name = 'Color palette';
  // The card stands 40 right of the box around the pictures, level with its top: for a box at x
  // 100 that is 500 wide, x is 640. Three colours would need 240 and get the least width, 320;
  // five get 400.
  const card: Item = {
    id: uid(),
    type: 'note',
    name,
    text: [name, ...colors].join('\n'),
    palette: { version: 1, colors },
    x: x + w + 40,
    y,
    w: Math.max(320, colors.length * 80),
    h: 160,
    locked: false,
  };
  addItems(card);
  setTool('select');
  toast(
    failures.length
      ? `Palette added; ${failures.length} unavailable image(s) skipped.`
      : 'Color palette added. Click a swatch to copy its hex code.',
  );
});
