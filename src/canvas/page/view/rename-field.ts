// Renames something on the board in place. Another board takes the field away.

import { renameField as openField, type RenameOptions } from '../../../page/rename-field.ts';
import { boardLeaves } from '../board/scene.ts';

export function renameField(place: HTMLElement, name: string, options: RenameOptions): void {
  const close = openField(place, name, { ...options, closed: () => stopHearing() });
  const stopHearing = boardLeaves.hear(close);
}
