// Widgets: small pages that users write themselves and run on the board. The code is untrusted, it may have been
// pasted from anywhere. Its page has no network and no origin, and one way out: `quillfen.request`, which asks
// the user first.

import { limits, type Widget } from '../model/scene.ts';

/** Characters in the title of a widget, and in its name and group in the library. */
export const nameLimit = 80;

/** Sent with every widget page. */
export const policy =
  "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data: blob:; media-src 'none'; connect-src 'none'; worker-src 'none'; frame-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none'; sandbox allow-scripts";

/** The clean record of a widget. */
export function validate(value: unknown): Widget {
  const { version, html, css, js, presentation } = Object(value) as Record<string, unknown>;
  if (version !== 1) throw new Error('Unsupported widget.');
  if (!isCode(html) || !isCode(css) || !isCode(js))
    throw new Error(`Widget code must be under ${limits.widgetPart.toLocaleString('en')} characters per editor.`);
  if (presentation !== undefined && presentation !== 'content' && presentation !== 'frame')
    throw new Error('Invalid widget appearance.');
  return { version, html, css, js, ...(presentation && { presentation }) };
}

const isCode = (value: unknown): value is string => typeof value === 'string' && value.length <= limits.widgetPart;

/** The whole page of a widget. */
export function documentFor(value: unknown): string {
  const { html, css, js, presentation } = validate(value);
  const styles = `${base}${presentation === 'content' ? fill : ''}${css.replace(/<\/(?=style)/gi, '<\\/')}`;
  return `<!doctype html>
<html><head><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<style>${styles}</style></head>
<body>${html}
<script>${bridge}</script>
<script>${inScript(js)}</script></body></html>`;
}

/** A script as it may stand in a page. Strings in it keep their value. */
function inScript(js: string): string {
  const whole = js.replace(/<\/(?=script)/gi, '<\\/');
  // After "<!--" and "<script" the page would take the end of the script for a part of it. Either alone does no
  // harm, and "<!--" may also start a comment.
  return /<script/i.test(whole) ? whole.replaceAll('<!--', '<\\!--') : whole;
}

const base = `:root{background:transparent}
body{margin:16px;font:16px system-ui,sans-serif}
::-webkit-scrollbar{width:8px;height:8px}
::-webkit-scrollbar-track{background:transparent}
::-webkit-scrollbar-thumb{background:rgb(128 128 128 / 50%);border-radius:4px}
::-webkit-scrollbar-button{display:none}
`;
// A margin of the first element would push the whole body down, and out of the frame.
const fill =
  'html,body{box-sizing:border-box;width:100%;height:100%;margin:0;background:transparent}\nbody{display:flow-root}\n';

export type FrameMessage =
  { type: 'quillfen-request'; id: string; request: unknown } | { type: 'quillfen-widget-menu'; x: number; y: number };
/** The board's answer to a request; `error` is empty if it went well. */
export type FrameResult = { type: 'quillfen-result'; id: string; value?: unknown; error: string };

const bridge = `window.quillfen = Object.freeze({
  request: (request) => new Promise((resolve, reject) => {
    const id = crypto.randomUUID();
    const end = () => { clearTimeout(timer); removeEventListener('message', hear); };
    const hear = ({ source, data }) => {
      if (source !== parent || data?.type !== 'quillfen-result' || data.id !== id) return;
      end();
      if (data.error) reject(new Error(data.error));
      else resolve(data.value);
    };
    const timer = setTimeout(() => { end(); reject(new Error('Request timed out')); }, 120000);
    addEventListener('message', hear);
    parent.postMessage({ type: 'quillfen-request', id, request }, '*');
  }),
});
addEventListener('contextmenu', (event) => {
  event.preventDefault();
  parent.postMessage({ type: 'quillfen-widget-menu', x: event.clientX, y: event.clientY }, '*');
});`;
