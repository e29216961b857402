// Notices of the system. The browser shows them on every system, and tells whether the user has clicked one.

import type { HiddenPage } from './hidden-page.ts';
import type { Host } from './host.ts';

/** The brand's mark. Without a picture, the browser would show its own. */
const mark = `() => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 128, height: 128 });
  const pen = canvas.getContext('2d');
  const fill = (colour) => { pen.fillStyle = colour; pen.fill(); pen.beginPath(); };
  pen.scale(128 / 36, 128 / 36);
  pen.roundRect(0, 0, 36, 36, 10);
  fill('#1d3557');
  pen.arc(17, 18, 7.8, 0, 7);
  pen.moveTo(20.2, 21.2);
  pen.lineTo(26.2, 27.2);
  Object.assign(pen, { lineWidth: 3, lineCap: 'round', strokeStyle: '#fff' });
  pen.stroke();
  pen.beginPath();
  pen.arc(27.5, 8.5, 3, 0, 7);
  fill('#e63946');
  return canvas.toDataURL();
}`;
/**
 * Resolves true on a click, and false when the notice is closed or can't be shown. After a click,
 * `close` still fires `onclose`, but the promise has settled by then and stays true. The picture
 * is drawn once for each page and kept in `window.mark`.
 */
const show = `(id, title, body) => new Promise((resolve) => {
  window.mark ??= (${mark})();
  const notice = new Notification(title, { body, icon: window.mark, silent: true, tag: id });
  (window.notices ??= new Map()).set(id, notice);
  const end = (isClicked) => { window.notices.delete(id); notice.close(); resolve(isClicked); };
  notice.onclick = () => end(true);
  notice.onclose = notice.onerror = () => end(false);
})`;
/**
 * Closing fires `onclose`, and so ends the waiting `show` with false. An id that has ended already
 * is no longer in the map, and nothing happens.
 */
const close = '(id) => window.notices?.get(id)?.close()';

export function systemNotices(page: HiddenPage): Host['notice'] {
  let next = 1;
  return async ({ title, body }, signal) => {
    // A signal that has already aborted fires no event, so the listener below would never hear of
    // it.
    if (signal?.aborted) return false;
    const id = `notice-${next++}`;
    const take = () => void page.run(close, id).catch(() => {});
    signal?.addEventListener('abort', take, { once: true });
    try {
      return await page.runFor<string[], boolean>(undefined, show, id, title, body);
    } finally {
      // The signal may outlive the notice; without this, each notice would leave a listener on it.
      signal?.removeEventListener('abort', take);
    }
  };
}
