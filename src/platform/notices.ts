// Notices of the system. The browser shows them on every system, and tells whether the user has clicked one.

import type { HiddenPage } from './hidden-page.ts';
import type { Host } from './host.ts';

const show = `(id, title, body) => new Promise((resolve) => {
  const notice = new Notification(title, { body, silent: true, tag: id });
  (window.notices ??= new Map()).set(id, notice);
  const end = (isClicked) => { window.notices.delete(id); notice.close(); resolve(isClicked); };
  notice.onclick = () => end(true);
  notice.onclose = notice.onerror = () => end(false);
})`;
const close = '(id) => window.notices?.get(id)?.close()';

export function systemNotices(page: HiddenPage): Host['notice'] {
  let next = 1;
  return async ({ title, body }, signal) => {
    if (signal?.aborted) return false;
    const id = `notice-${next++}`;
    const take = () => void page.run(close, id).catch(() => {});
    signal?.addEventListener('abort', take, { once: true });
    try {
      return await page.runFor<string[], boolean>(undefined, show, id, title, body);
    } finally {
      signal?.removeEventListener('abort', take);
    }
  };
}
