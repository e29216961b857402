// What passes between this page and the board that holds it in a frame.

import { chord } from '../../../../chrome/shortcut-table.ts';
import { byId } from '../../../../page/elements.ts';
import { isForPage } from '../../../../page/escape.ts';
import { prompt, written } from '../composer/drafts.ts';
import { toggleList } from '../conversations.ts';
import { changed, state } from '../state.ts';
import { currentTheme, themed } from './appearance.ts';
import { isFramed, tellDock } from './frame.ts';
import { caughtUp, closed, followKeys, opened, sent } from './keys.ts';

/** What the bar shows while the conversation is closed. */
export function publishBar(): void {
  const { busy, approvals, connection } = state;
  const { gmail, dropbox } = connection;
  const progress = approvals.length ? 'Needs your input' : state.progress;
  const bar = { busy: busy.size > 0, draft: prompt().value, progress, gmail, dropbox, theme: currentTheme() };
  tellDock('state', { state: bar });
}

type Heard = {
  show(): void;
  'context-changed'(): void;
  settings(): void;
  compose(message: { prompt?: unknown; email?: unknown }): void;
  popout(): void;
};

/** What the user opens and closes the conversation with, which only the board knows. */
let ownChord: unknown;

export function installDock(heard: Heard): void {
  if (isFramed) followKeys();
  changed.hear(publishBar);
  written.hear(publishBar);
  themed.hear(publishBar);
  addEventListener('message', ({ source, data }) => {
    if (!isFramed || source !== parent) return;
    const name = String(data?.type).replace(/^quillfen-/, '');
    if (name === 'layout') {
      document.body.classList.toggle('expanded', data.expanded === true);
      // There is no room for it beside the conversation any more.
      if (data.expanded !== true) toggleList(false);
    }
    if (name === 'show') {
      void opened();
      ownChord = data.chord;
    } else if (name === 'collapsed') closed();
    else if (name === 'key') void sent(data);
    else if (name === 'caught-up') caughtUp();
    if (Object.hasOwn(heard, name)) heard[name as keyof Heard](data);
  });
  byId('expandAssistant').addEventListener('click', () => tellDock('expand'));
  byId('collapseAssistant').addEventListener('click', close);
  addEventListener('keydown', (event) => {
    if (!isForPage(event)) return;
    if (event.key === 'Escape' || chord(event) === ownChord) close();
  });
}

function close(): void {
  closed();
  tellDock('collapse');
}
