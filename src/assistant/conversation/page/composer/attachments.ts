// What waits to be sent along, as chips above the text.

import { isolated } from '../../../../model/isolated.ts';
import { setChildren } from '../../../../page/children.ts';
import { signButton } from '../../../../page/dialog.ts';
import { byId, make } from '../../../../page/elements.ts';
import { icon } from '../../../../page/icons.ts';
import type { Attachment } from '../../conversation.ts';
import { change, state } from '../state.ts';
import { pictureOf, videoButton } from '../transcript/attached.ts';

/**
 * Keeps the chip of an attachment from one drawing to the next, so a picture isn't built again
 * with each change. The key is the object itself: a copy gets a new chip, and the entry can go
 * once the attachment is gone.
 */
const chips = new WeakMap<Attachment, HTMLElement>();

export function drawAttachments(): void {
  const strip = byId('attachments');
  strip.hidden = !state.attachments.length;
  setChildren(
    strip,
    state.attachments.map((attachment) => {
      const chip = chips.get(attachment) ?? chipOf(attachment);
      chips.set(attachment, chip);
      return chip;
    }),
  );
}

function chipOf(attachment: Attachment): HTMLElement {
  const { kind, name } = attachment;
  // Compares the objects, not their names, so of two files called `rail.md` only the one pressed
  // goes. The list is read at the press, as the chip may be older than it.
  const drop = () => change({ attachments: state.attachments.filter((each) => each !== attachment) });
  const remove = signButton('close', `Remove ${isolated(name)}`, drop, { className: 'small' });
  const label = make('span', { className: 'one-line', dir: 'auto', title: name }, name);
  if (kind === 'video') return make('div', { className: 'attachment' }, videoButton(attachment), remove);
  const sign = kind === 'image' ? pictureOf(attachment) : icon('file');
  return make('div', { className: 'attachment' }, sign, label, remove);
}
