// The top of the chat's panel: whose conversation it is and what moves the panel, and below it the way to the other
// conversations and what belongs to this one.

import { panelLayout } from '../../../chrome/page/panel-layout.ts';
import { hearAll, openList } from '../../../page/announcement.ts';
import { signButton } from '../../../page/dialog.ts';
import { make, update } from '../../../page/elements.ts';
import { drawAvatar } from '../../../people/page/avatar.ts';
import { conversationName, kindOf } from '../../naming.ts';
import { inboxChanged, inboxMember } from '../inbox.ts';
import { tabs } from '../navigation/tabs.ts';
import { context, contextChanged, otherMember, place, stateChanged } from '../state.ts';
import { bellButton, soundButton } from './bells.ts';

/** Other ways to whom one writes to, such as a call: each is asked once for its element. */
export const contactButtons = openList<() => HTMLElement>();
/** What moves the panel: each is asked once for its element. */
export const panelButtons = openList<() => HTMLElement>();

export function header(panel: HTMLElement, close: () => void): HTMLElement {
  const face = make('span');
  const kind = make('small', { className: 'one-line' });
  const name = make('strong', { className: 'one-line', dir: 'auto' });
  const head = make('header', { className: 'bc-head' }, face, make('div', { className: 'bc-title' }, kind, name));
  head.append(...[...panelButtons].map((button) => button()));
  const bells = [bellButton(), soundButton()];
  const row = make('div', { className: 'bc-tabs', hidden: place === 'call' });
  if (place === 'call') head.append(...bells);
  else
    row.append(
      tabs(),
      make('span', { className: 'bc-gap' }),
      ...[...contactButtons].map((button) => button()),
      ...bells,
    );
  if (place === 'board') panelLayout(panel, head, 'chat');
  if (place !== 'window') head.append(signButton('close', 'Close chat', close, { className: 'bc-close' }));

  const draw = (): void => {
    kind.textContent = kindOf(context?.kind);
    const title = context ? conversationName(context, inboxMember) : 'Board';
    update(name, { textContent: title, title });
    face.hidden = !context?.kind;
    if (context?.kind)
      drawAvatar(face, { name: title, avatar: otherMember(context, inboxMember ?? undefined)?.avatar ?? '' });
  };
  hearAll([contextChanged, stateChanged, inboxChanged], draw);
  draw();
  return make('div', { className: 'bc-top' }, head, row);
}
