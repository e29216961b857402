// What passes between this page and the board that holds it in a frame.

import { byId } from '../../../../page/elements.ts';
import { isForPage } from '../../../../page/escape.ts';
import { prompt, written } from '../composer/drafts.ts';
import { toggleList } from '../conversations.ts';
import { changed, state } from '../state.ts';
import { currentTheme, themed } from './appearance.ts';
import { isFramed, tellDock } from './frame.ts';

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
  /** Pressed before the keyboard was here. */
  key(press: KeyboardEventInit): void;
};

export function installDock(heard: Heard): void {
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
    if (Object.hasOwn(heard, name)) heard[name as keyof Heard](data);
  });
  byId('expandAssistant').addEventListener('click', () => tellDock('expand'));
  byId('collapseAssistant').addEventListener('click', () => tellDock('collapse'));
  addEventListener('keydown', (event) => {
    if (!isForPage(event)) return;
    if (event.key === 'Escape') tellDock('collapse');
    // Only the board knows which keys the user has given to its panels.
    const { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey } = event;
    const isChord = ctrlKey || metaKey || altKey || /^F\d/.test(key);
    if (isChord && !event.getModifierState('AltGraph'))
      tellDock('chord', { press: { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey } });
  });
}
