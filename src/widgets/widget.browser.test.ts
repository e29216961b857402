/*
 * Loads whole widget pages, as `documentFor` writes them, into a sandboxed frame under `policy`,
 * and checks how they behave in a real browser. `report` puts a page into `widget`, the route
 * serves it when the frame asks, and the prompt of the widget's first request comes back as the
 * result. As `widget` is shared, reports must run one after another.
 */
import { expect, test } from 'vitest';
import { serveMedia } from '../../tests/media.ts';
import { openPage } from '../../tests/page.ts';
import type { Widget } from '../model/scene.ts';
import { documentFor, policy } from './widget.ts';

// A page with a frame for widgets. A widget reports through its one way out: what it asks for, the page holds.
const page = await openPage(import.meta.url, {});
await serveMedia(page);
let widget = '';
await page.route('http://vqwidget-1.localhost/**', (route) =>
  route.fulfill({ contentType: 'text/html', headers: { 'Content-Security-Policy': policy }, body: widget }),
);

/** Runs a widget and answers what it asks the board for. */
function report(code: Partial<Widget>): Promise<unknown> {
  // Must be set before the frame gets its address, because the route reads it when the request
  // comes in.
  widget = documentFor({ version: 1, html: '', css: '', js: '', ...code });
  return page.evaluate(async () => {
    const frame = document.createElement('iframe');
    frame.setAttribute('sandbox', 'allow-scripts');
    frame.src = 'http://vqwidget-1.localhost/x';
    document.body.replaceChildren(frame);
    // The promise settles only when the widget asks for something. One whose script fails before
    // that lets the test run into its time limit.
    return new Promise((resolve) =>
      addEventListener('message', function hear({ source, data }) {
        // Checking the source leaves out messages of a frame from an earlier report.
        if (source !== frame.contentWindow || data.type !== 'quillfen-request') return;
        removeEventListener('message', hear);
        resolve(data.request.prompt);
      }),
    );
  });
}

test('code runs whole, whatever it holds', async () => {
  // The strings would end the script early or hide its end. They go into the page as `<\/script`
  // and `<\!--`, and in a string the backslash drops out, so the prompt has the same characters as
  // before.
  const js = `const parts = ['</script><b>', '<!--<script>', '--></SCRIPT>'];
    quillfen.request({ prompt: parts.join(' ') + getComputedStyle(document.body).color });`;
  const css = 'body { color: rgb(1, 2, 3) } /* </STYLE><script>throw 1</script> */';
  expect(await report({ js, css })).toBe('</script><b> <!--<script> --></SCRIPT>rgb(1, 2, 3)');
  // Without `<script` in the code, `<!--` stays as it is and JavaScript takes that line for a
  // comment. With a backslash in it, it would be a syntax error.
  expect(await report({ js: "<!-- hidden from old browsers\nquillfen.request({ prompt: 'ran' })\n//-->" })).toBe('ran');
});

test('a widget that shows only its content fills the frame, without scroll bars', async () => {
  // A busy browser gives the frame its size only after its scripts have run.
  const js = `const tell = () => innerHeight
    ? quillfen.request({ prompt: document.documentElement.scrollHeight - innerHeight })
    : setTimeout(tell);
    tell();`;
  expect(await report({ html: '<h1>Tally</h1><p>3</p>', js, presentation: 'content' })).toBe(0);
});

test('a widget reaches neither the network nor the board', async () => {
  // Each try starts inside `then`, so one that throws at once counts as failed just like one that
  // rejects. A fetch that worked would give "reached: fetch".
  const js = `const file = 'http://pelmedia.localhost/test/three-colors.gif';
    const tries = {
      fetch: () => fetch(file),
      image: () => new Promise((resolve, reject) => Object.assign(new Image(), { onload: resolve, onerror: reject, src: file })),
      socket: () => new Promise((resolve, reject) => Object.assign(new WebSocket('ws://board.localhost/'), { onopen: resolve, onerror: reject })),
      worker: () => new Promise((resolve, reject) => Object.assign(new Worker(URL.createObjectURL(new Blob(['postMessage(1)']))), { onmessage: resolve, onerror: reject })),
      parent: () => parent.document.title,
      storage: () => localStorage.length,
      popup: () => window.open('about:blank') ?? Promise.reject(),
      top: () => { top.location = 'about:blank'; },
      clipboard: () => navigator.clipboard.readText(),
    };
    (async () => {
      const reached = [];
      for (const [name, go] of Object.entries(tries)) await Promise.resolve().then(go).then(() => reached.push(name), () => {});
      quillfen.request({ prompt: 'reached: ' + reached });
    })();`;
  expect(await report({ js })).toBe('reached: ');
});

test('an answer reaches the request it belongs to', async () => {
  const js = `quillfen.request({ prompt: 'first' }).then(
      (value) => quillfen.request({ prompt: value }),
      (error) => quillfen.request({ prompt: error.message }),
    );`;
  // This request is never answered. The frame and the text of the page stay for the steps below.
  expect(await report({ js })).toBe('first');
  const next = await page.evaluate(async () => {
    const frame = document.querySelector('iframe')!;
    const requests: { id: string; request: { prompt: string } }[] = [];
    addEventListener('message', ({ data }) => requests.push(data));
    // Another path loads the same widget afresh, and its first request has a new id.
    frame.src = 'http://vqwidget-1.localhost/y';
    const until = async (count: number) => {
      while (requests.length < count) await new Promise((resolve) => setTimeout(resolve, 5));
    };
    await until(1);
    const { id } = requests[0]!;
    // If the bridge didn't compare ids, the widget would ask for "wrong" next. The second message
    // has the right id and an error, so the promise rejects and the error's text becomes the next
    // prompt.
    frame.contentWindow!.postMessage({ type: 'quillfen-result', id: 'other', value: 'wrong', error: '' }, '*');
    frame.contentWindow!.postMessage({ type: 'quillfen-result', id, error: 'Request cancelled.' }, '*');
    await until(2);
    return requests[1]!.request.prompt;
  });
  expect(next).toBe('Request cancelled.');
});
