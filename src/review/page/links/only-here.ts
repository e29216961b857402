// While the online service has no address for others, every place with a review link says that only this computer can
// open it.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { dropKeys } from '../../../page/hold-keys.ts';
import { icon } from '../../../page/icons.ts';
import { call } from '../../../page/results.ts';

/** Whether it is so cannot be known without the service; nothing is said until then. */
export async function sayOnlyHere(place: HTMLElement, words: string): Promise<void> {
  place.hidden = true;
  const { isOnlyHere, isOwner } = await call(board.reviewShare('reach'));
  place.hidden = !isOnlyHere;
  // The page about it is the owner's.
  const how = button('How to get one', () => dropKeys(call(board.cloudHome('people'))), { className: 'inline' });
  const advice = make('p', {}, 'Others can once Quillfen has an address with https:// in front. ', isOwner ? how : '');
  place.replaceChildren(icon('alert'), make('div', {}, make('strong', {}, words), advice));
}
