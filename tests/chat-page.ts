// The chat's panel in a page of its own, with a core that keeps the messages there (chat-core.ts).

import type { Page } from 'playwright-core';
import { openPage, prepare } from './page.ts';

declare const events: typeof import('../src/chat/page/panel/events.ts');

declare global {
  var core: typeof import('./chat-core.ts');
  var panel: typeof import('../src/chat/page/panel/panel.ts');
  var chat: typeof import('../src/chat/page/state.ts');
  var loaded: typeof import('../src/chat/page/messages/loaded.ts');
}

const modules = {
  core: '../tests/chat-core.ts',
  panel: '../src/chat/page/panel/panel.ts',
  events: '../src/chat/page/panel/events.ts',
  chat: '../src/chat/page/state.ts',
  loaded: '../src/chat/page/messages/loaded.ts',
};

/** `more` are modules to reach, by paths from this folder. */
export async function openChatPage(
  more: Record<string, string> = {},
  size = { width: 460, height: 780 },
): Promise<Page> {
  const page = await openPage(
    import.meta.url,
    { ...modules, ...more },
    {
      style: '../src/shell/page/chat-window.css',
      size,
      markup: '<div id="toast" hidden></div>',
    },
  );
  await prepare(page, () => events.installChatEvents());
  return page;
}
