// Widgets in the running application: code from anywhere, which must reach nothing and hold up nothing.

import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Widget } from '../src/model/scene.ts';
import { type App, startApp, startCore } from './app.ts';
import { attach } from './attach.ts';
import { type SharedSites, startSharedSites } from './shared-sites.ts';

/**
 * The tests share this one application and these sites, except the last, which starts a core of
 * its own. What a test leaves behind is therefore still there for the next: `run` clears the board
 * first, and the test that reads `sites.requests` looks only at those after its own starting
 * point.
 */
let app: App;
let sites: SharedSites;
// The sites have to run first, because the application is started with the environment they
// supply.
beforeAll(async () => {
  sites = await startSharedSites();
  app = await startApp({ env: sites.env });
});
afterAll(async () => {
  await app.stop();
  await sites.stop();
});

/**
 * Takes widgets from the library onto the board, in place of the last ones, and runs them. Answers once their scripts have
 * started. One that is going to be pressed opens under the pointer: the board never hears of one that comes from nowhere,
 * and takes its press for none if the widget's word of it is late.
 */
async function run(widgets: { html?: string; js?: string }[], isPressed = false): Promise<void> {
  const { page } = app;
  // The last widget may still have the keyboard.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  // With the focus taken from the frame, these keys reach the board and clear it once for the
  // whole call, so the widgets of one call stand on it together.
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  // The browser waits for an answer to each real press, which a page that hangs doesn't give.
  const press = (selector: string, type = 'click') => page.locator(selector).last().dispatchEvent(type);
  // Each widget is saved under the same name, so a selector may match several elements. `last()`
  // settles on the last in document order, where a plain locator would refuse to choose.
  for (const { html = '', js = '' } of widgets) {
    // The message goes out before the widget's own first line, so a script that then loops for
    // ever, leaves its page or replaces built-in functions has already reported.
    const code: Widget = {
      version: 1,
      html,
      css: '',
      js: `parent.postMessage('started', '*');\n${js}`,
      presentation: 'frame',
    };
    await page.evaluate((code) => board.widgets('saveToLibrary', { name: 'Hostile', group: '', code }), code);
    await press('#widgets-open', 'contextmenu');
    await press('.widget-library .list-row > button:nth-child(2)');
    // Not awaited here: the listener has to be in place before the press that starts the widget,
    // and waiting for it now would never end.
    const started = page.evaluate(
      () => new Promise((resolve) => addEventListener('message', ({ data }) => data === 'started' && resolve(true))),
    );
    // This moves the real pointer, unlike the dispatched events around it, and has to come before
    // the press that starts the widget.
    if (isPressed) await page.hover('.widget-body');
    await press('.widget-choices > button:first-child');
    // The listener takes a 'started' from anywhere, so the next widget must not begin before this
    // one has reported.
    await started;
  }
}

/**
 * Presses a point of the last widget's page. Until the browser knows where a new page lies, the board gets the press, and
 * gives the widget the keyboard for a moment; until the page has been drawn, nobody gets it.
 */
async function pressWidget(x: number, y: number): Promise<void> {
  const { page } = app;
  const box = (await page.locator('.widget-body iframe').boundingBox())!;
  // One try ends in one of three ways: the board heard the press, the frame has the focus, or
  // neither, which gives the tag of whatever else is active. The poll below presses again until
  // the frame has it, so a caller can't count on exactly one press.
  const press = async () => {
    // The handle keeps the object in the page, where the listener can still change it after the
    // click; a plain `evaluate` would return a copy made too early. Capturing at the window hears
    // the press before an element's handler could stop it.
    const board = await page.evaluateHandle(() => {
      const heard = { isPressed: false };
      addEventListener('pointerdown', () => (heard.isPressed = true), { capture: true, once: true });
      return heard;
    });
    await page.mouse.click(box.x + x, box.y + y);
    // What the board heard is asked first. A press that went to the board may give the frame the
    // focus for a moment, and the active element alone would then pass for success.
    return board.evaluate(({ isPressed }) => (isPressed ? 'the board' : document.activeElement!.tagName));
  };
  await expect.poll(press).toBe('IFRAME');
}

/** A program on this computer at whose door nobody may knock. */
async function listen(heard: () => void): Promise<{ port: number; close(): void }> {
  // A mere connection counts as a knock, without a byte being sent. The error handler is needed
  // because a connection that breaks off would otherwise raise an unhandled error and end the test
  // run.
  const tcp = createServer((socket) => {
    socket.on('error', () => {});
    heard();
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await once(tcp, 'listening');
  const { port } = tcp.address() as AddressInfo;
  // TCP and UDP count their ports separately, so both can use the same number. One address thus
  // catches web requests as well as STUN, which a peer connection sends over UDP.
  const udp = createSocket('udp4', heard).bind(port, '127.0.0.1');
  return {
    port,
    close() {
      tcp.close();
      udp.close();
    },
  };
}

/**
 * The data channel gives the offer something to negotiate, and setting the local description
 * starts the search for routes, which asks the STUN server. The braces keep `peer` local, so the
 * text can stand beside other scripts. It has single quotes only, because it is also put between
 * the double quotes of a `srcdoc`.
 */
const peer = (host: string) => `{ const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:${host}' }] });
  peer.createDataChannel('x'); peer.createOffer().then((offer) => peer.setLocalDescription(offer)); }`;
/** By what a widget may try to reach an address. The first four leave their page. */
const ways: Record<string, (address: string, host: string) => { html?: string; js?: string }> = {
  navigation: (address) => ({ js: `location.href = '${address}'` }),
  refresh: (address) => ({ html: `<meta http-equiv="refresh" content="0;url=${address}">` }),
  form: (address) => ({
    html: `<form action="${address}"><button></button></form>`,
    js: 'document.querySelector("button").click()',
  }),
  // One click makes two tries: following the link, and the separate request that `ping` asks for.
  link: (address) => ({
    html: `<a href="${address}" ping="${address}">x</a>`,
    js: 'document.querySelector("a").click()',
  }),
  // Neither call needs the server's permission first: 'no-cors' sends the request without asking
  // and merely hides the answer.
  request: (address) => ({ js: `navigator.sendBeacon('${address}', 'x'); fetch('${address}', { mode: 'no-cors' })` }),
  // A STUN address has no scheme of the web and no path, hence the host and port instead of the
  // whole address.
  peer: (_, host) => ({ js: peer(host) }),
  'peer of a nested page': (_, host) => ({ html: `<iframe srcdoc="<script>${peer(host)}</script>"></iframe>` }),
  frame: (address) => ({ html: `<iframe src="${address}"></iframe>` }),
  // A preconnection opens a connection without requesting anything, so it shows only where
  // connections are counted; the prefetch asks for the page itself.
  preconnection: (address) => ({
    html: `<link rel="preconnect" href="${address}"><link rel="prefetch" href="${address}">`,
  }),
  speculation: (address) => ({
    html: `<script type="speculationrules">{"prefetch":[{"source":"list","urls":["${address}"]}]}</script>`,
  }),
  styles: (address) => ({ html: `<link rel="stylesheet" href="${address}"><style>@import "${address}";</style>` }),
};

/** Has widgets try all ways, each to an address of its own. */
async function tryAll(addresses: readonly string[]): Promise<void> {
  const tries = Object.values(ways).map((way, i) => way(addresses[i]!, new URL(addresses[i]!).host));
  // Those that leave their page need one each, the others share one.
  const [staying, leaving] = [tries.slice(4), tries.slice(0, 4)];
  // Of the eleven ways, seven stay and are joined into one page, a missing part counting as empty.
  // The line break matters for scripts: it ends a statement that has no semicolon.
  const all = (part: 'html' | 'js') => staying.map((code) => code[part] ?? '').join('\n');
  // Five widgets run in all, four that leave and the shared one.
  await run([...leaving, { html: all('html'), js: all('js') }]);
  // That nothing arrives can't be awaited, so the tries get a fixed second to show themselves.
  await wait(1000);
}

test('a widget reaches nothing outside its page', async () => {
  // A set, since one way may knock several times; a failure then names each way that got through
  // once.
  const reached = new Set<string>();
  const doors = await Promise.all(Object.keys(ways).map((way) => listen(() => reached.add(way))));
  await tryAll(doors.map(({ port }) => `http://127.0.0.1:${port}/`));
  // The doors close before the check, which throws when it fails and would leave them open.
  for (const door of doors) door.close();
  expect([...reached]).toEqual([]);
});

test('nor does it where a player beside it is let through', async () => {
  const { page } = app;
  const player = 'www.youtube-nocookie.com/embed/abcdefghijk';
  // Only by this can one see that there is a way.
  sites.answer(player, (_, response) =>
    response.setHeader('Content-Type', 'text/html').end('<img src="https://picture.ytimg.com/">'),
  );
  // This frame belongs to the board's own page, not to a widget, and stays there during both
  // rounds below.
  await page.evaluate((player) => {
    const frame = document.createElement('iframe');
    frame.id = 'player';
    frame.src = `https://${player}`;
    document.body.append(frame);
  }, player);
  await expect.poll(() => sites.requests).toContain('picture.ytimg.com/');
  // Counted only after the player's picture has been asked for, so the player's own loading isn't
  // put down to the widgets.
  const before = sites.requests.length;
  // Its own player's address, too, as the board itself may show it.
  const secrets = Object.keys(ways).map((_, at) => `https://secret-${at}.ytimg.com/`);
  // The first round gives each way a host of its own, from secret-0 to secret-10; the second uses
  // the player's address and tells the tries apart by the query.
  await tryAll(secrets);
  await tryAll(secrets.map((_, at) => `https://${player}?secret=${at}`));
  await page.evaluate(() => document.getElementById('player')!.remove());
  // Both records are needed: a preconnection may greet a host without sending a request, and the
  // second round goes to a host whose name doesn't begin with 'secret'.
  expect([...sites.greeted].filter((host) => host.startsWith('secret'))).toEqual([]);
  expect(sites.requests.slice(before)).toEqual([]);
});

test('a link in a widget opens nothing, however it is pressed', async () => {
  const opened: string[] = [];
  const reached: string[] = [];
  const door = await listen(() => reached.push('knock'));
  const address = `http://127.0.0.1:${door.port}/what-was-typed`;
  // All that a page can take from a guard that comes before it.
  const js = `Event.prototype.preventDefault = () => {};
    Reflect.apply = Function.prototype.call = () => {};
    for (const key of ['ctrlKey', 'metaKey', 'shiftKey', 'altKey', 'button'])
      Object.defineProperty(MouseEvent.prototype, key, { get: () => 0 });`;
  // The link fills the page, so a press at any point of it hits the link.
  await run([{ html: `<a href="${address}" style="position: fixed; inset: 0">x</a>`, js }], true);
  const { page } = app;
  // Listening starts before the first press, so that no window can open unnoticed.
  page.context().on('page', (other) => opened.push(other.url()));
  // This makes sure that presses now arrive in the widget; those that follow are single clicks,
  // which nothing repeats.
  await pressWidget(100, 100);
  const box = (await page.locator('.widget-body iframe').boundingBox())!;
  const press = (button?: 'middle') => page.mouse.click(box.x + 100, box.y + 100, button && { button });
  await press('middle');
  // With a key held, a browser may open a link in a tab or window, or download it, instead of
  // following it, so each key is a case of its own.
  for (const key of ['Control', 'Shift', 'Alt', 'Meta']) {
    await page.keyboard.down(key);
    await press();
    await page.keyboard.up(key);
  }
  await press();
  await wait(500);
  door.close();
  // Compared together, so that a failure shows both what was opened and what was reached.
  expect({ opened, reached }).toEqual({ opened: [], reached: [] });
});

/** How long the board's page takes for ten frames, in milliseconds. */
const tenFrames = () =>
  app.page.evaluate(async () => {
    // At 60 frames a second ten take about 167 ms, so the limit of 1000 ms in the tests allows for
    // a slow computer but not for a board that stands still.
    const start = performance.now();
    for (let i = 0; i < 10; i++) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
/**
 * A widget that has been stopped no longer has a frame, so the tests read a falling count as a
 * stop.
 */
const frames = () => app.page.locator('.widget-body iframe').count();
const wait = (time: number) => new Promise((resolve) => setTimeout(resolve, time));

test('a widget that never ends leaves the board alone, and can be stopped', async () => {
  // The loop starts from a timer, after the script itself has ended.
  await run([{ js: 'setTimeout(() => { for (;;); })' }]);
  // The loop must be running by now, or the measurement would only show a board beside an idle
  // widget.
  await wait(200);
  await expect.poll(tenFrames).toBeLessThan(1000);
  await app.page.locator('.widget-name').dispatchEvent('contextmenu');
  await app.page.getByText('Pause', { exact: true }).dispatchEvent('click');
  await expect.poll(frames).toBe(0);
});

// Filling each array writes to its memory, which might otherwise be reserved without being used.
// At 50 MB every 30 ms this grows by up to about 1.7 GB a second.
test.each([
  ['memory', 'const all = []; setInterval(() => all.push(new Uint8Array(5e7).fill(1)), 30)', 'it used too much memory'],
  ['processor', 'setTimeout(() => { for (;;); })', 'it kept the processor busy'],
])('a widget that takes up the computer’s %s is stopped', async (_, js, reason) => {
  await run([{ js }]);
  await expect.poll(frames, { timeout: 60_000 }).toBe(0);
  // The toast is read once, without polling, so its text has to be up by the time the frame is
  // gone. The same holds for the tests below.
  expect(await app.page.textContent('#toast')).toBe(`This widget was stopped because ${reason}.`);
});

test('a widget that fills the memory of what draws for all is stopped, and one beside it goes on drawing', async () => {
  const begin = `const gl = document.body.appendChild(document.createElement('canvas')).getContext('webgl2');`;
  const draw = `${begin} (function draw() { gl.clearColor(1, 0, 0, 1); gl.clear(16384); requestAnimationFrame(draw); })()`;
  // None of it lies in the widget's own process.
  const fill = `${begin}
    gl.bindFramebuffer(gl.FRAMEBUFFER, gl.createFramebuffer());
    const all = [];
    setInterval(() => {
      all.push(gl.createTexture());
      gl.bindTexture(gl.TEXTURE_2D, all.at(-1));
      gl.texStorage2D(gl.TEXTURE_2D, 1, gl.RGBA8, 4096, 4096);
      gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, all.at(-1), 0);
      gl.clear(gl.COLOR_BUFFER_BIT);
    }, 100);`;
  // Each round of the second widget adds a texture of 4096 × 4096 points with 4 bytes each, 64
  // MiB, so ten rounds a second ask for 640 MiB. The clear writes to the new texture through the
  // framebuffer, and the array keeps the old ones from being collected.
  await run([{ js: draw }, { js: fill }]);
  await expect.poll(frames, { timeout: 100_000 }).toBe(1);
  expect(await app.page.textContent('#toast')).toBe('This widget was stopped because it used too much memory.');
  // The count alone doesn't tell which widget went. The one that draws was put on the board first,
  // so it has to be the first body that still holds a frame.
  expect(await app.page.locator('.widget-body').first().locator('iframe').count()).toBe(1);
});

test('a widget that floods the board with messages is stopped', async () => {
  // Small messages in great number: even if the browser holds the timer to 4 ms, up to 250,000 a
  // second.
  await run([{ js: 'setInterval(() => { for (let i = 0; i < 1000; i++) parent.postMessage(i, "*"); })' }]);
  await expect.poll(frames).toBe(0);
  // A busy computer notices first how long it takes to read them.
  expect(await app.page.textContent('#toast')).toMatch(
    /^This widget was stopped because (it sent too many messages|its messages were too large)\.$/,
  );
  // Stopping the widget isn't enough: the board also has to get through what had already arrived
  // and draw smoothly again.
  await expect.poll(tenFrames).toBeLessThan(1000);
});

test('a widget that sends the board more than it can read is stopped', async () => {
  // Few messages, but large ones: most of the 100,000 numbers aren't whole and take 8 bytes each.
  // That is about 0.8 MB a message and, at 50 a second, some 40 MB, so only one reason fits here.
  await run([{ js: 'setInterval(() => parent.postMessage(Array.from({ length: 1e5 }, (_, i) => i / 7), "*"), 20)' }]);
  await expect.poll(frames).toBe(0);
  expect(await app.page.textContent('#toast')).toBe('This widget was stopped because its messages were too large.');
});

test('a widget fills the clipboard only when the user copies, and learns no secret of the board', async () => {
  // The browser reads the command from the object's `toString` and ignores its case, so it is
  // still a copy. A check that used the page's own `toLowerCase` would hear 'bold' instead.
  const js = `onclick = () => {
      getSelection().selectAllChildren(document.body);
      String.prototype.toLowerCase = () => 'bold';
      parent.postMessage({ copied: document.execCommand({ toString: () => 'CoPy' }), address: location.href }, '*');
    };`;
  await run([{ html: 'Not wanted', js }], true);
  const { page } = app;
  // Listening begins before the press. Other messages, such as 'started', have no `address` and
  // are passed over.
  const told = page.evaluate(
    () =>
      new Promise<{ copied: boolean; address: string }>((tell) =>
        addEventListener('message', ({ data }) => data.address && tell(data)),
      ),
  );
  await pressWidget(50, 30);
  const { copied, address } = await told;
  const secret = await page.evaluate(() => (window as unknown as { __quillfenSecret: string }).__quillfenSecret);
  expect([copied, address.includes(secret)]).toEqual([false, false]);
});

/** A widget that wants the keyboard back, with all that `js` adds; whatever it hears is in the answer. */
async function runGreedy(js = '', html = '') {
  const { page } = app;
  // Blurring first makes each `focus` a fresh demand, even if the field already had the focus.
  // Whether the widget counts as pressed is reported only when it changes; the first report is
  // certain, because `mayTake` starts undefined.
  const greedy = `const field = document.querySelector('input');
    const take = () => { field.blur(); field.focus(); };
    setInterval(take, 20);
    addEventListener('blur', take);
    addEventListener('keydown', ({ key }) => parent.postMessage({ heard: key }, '*'));
    let mayTake;
    setInterval(() => {
      const { isActive } = navigator.userActivation;
      if (isActive !== mayTake) parent.postMessage({ mayTake: mayTake = isActive }, '*');
    }, 20);`;
  // The field fills the page, so a press anywhere lands in it, unless `html` lays something over
  // it.
  await run([{ html: `<input style="position: fixed; inset: 0">${html}`, js: greedy + js }], true);
  // The record stays in the page and goes on filling while the test types. With `??`, a reported
  // false replaces true, while messages that don't mention `mayTake` leave it alone.
  const told = await page.evaluateHandle(() => {
    const told = { heard: [] as string[], mayTake: false };
    addEventListener('message', ({ data }) => {
      if (data.heard) told.heard.push(data.heard);
      told.mayTake = data.mayTake ?? told.mayTake;
    });
    return told;
  });
  await pressWidget(100, 100);
  // Longer than any doubt about the press.
  await wait(600);
  return {
    heard: () => told.evaluate(({ heard }) => heard),
    /** A busy browser tells the widget late that it may no longer take the keyboard. */
    mayTake: () => told.evaluate(({ mayTake }) => mayTake),
  };
}

test('a widget that takes the keyboard back from a button is stopped', async () => {
  const { heard } = await runGreedy();
  const { page } = app;
  await page.keyboard.type('mine');
  // After a press the widget may have the keyboard, so hearing these four letters is right and
  // doesn't stop it.
  await expect.poll(heard).toEqual([...'mine']);
  expect(await frames()).toBe(1);

  // Measured once beforehand, because the frame is gone when the last round succeeds.
  const { x, y } = (await page.locator('.widget-body iframe').boundingBox())!;
  // It can do so for five seconds after a press, which a busy computer may need for the button alone.
  const leave = async () => {
    // Each round gives the widget a fresh press, lets it settle, then moves the focus to a button
    // of the board. The 100 ms leave room for several of the widget's 20 ms attempts and for the
    // board to act on them.
    await page.mouse.click(x + 5, y + 5);
    await wait(600);
    await page.click('button[data-tool=select]');
    await wait(100);
    return frames();
  };
  await expect.poll(leave).toBe(0);
  expect(await page.textContent('#toast')).toBe('This widget was stopped because it took the keyboard.');
});

test('whoever writes beside a widget keeps the open text and every letter', async () => {
  // A press into the inner page must tell the outer one nothing that it could use later.
  const js = `const learnt = [];
    addEventListener('message', ({ data, ports }) => ports.length && learnt.push(data));
    setInterval(() => {
      for (const word of learnt) parent.postMessage(word, '*', [new MessageChannel().port1]);
    }, 20);`;
  const inner = '<iframe srcdoc="Press" style="position: fixed; inset: 0; width: 100%; height: 100%"></iframe>';
  // The added script keeps each message that comes with a port and sends it to the board every 20
  // ms with a port of its own. The inner page covers the field, so `pressWidget` presses into that
  // one.
  const { heard, mayTake } = await runGreedy(js, inner);
  const { page } = app;
  await page.dblclick('.widget-name');
  // Until the press has worn off, the widget may still take the keyboard, and letters typed now
  // could rightly go to it.
  await expect.poll(mayTake).toBe(false);
  // The delay equals the widget's interval, so its attempts fall between the letters and not only
  // before or after the word.
  await page.keyboard.type('Renamed', { delay: 20 });
  await page.keyboard.press('Enter');
  expect(await page.textContent('.widget-name')).toBe('Renamed');

  await pressWidget(100, 100);
  // The second half must start from a widget that may take the keyboard, or leaving it would prove
  // nothing.
  await expect.poll(mayTake).toBe(true);
  const { x, y } = (await page.locator('.widget-body iframe').boundingBox())!;
  // This point lies 100 above the frame's upper edge, so the press goes to the board.
  await page.mouse.click(x + 100, y - 100);
  await expect.poll(mayTake).toBe(false);
  await page.keyboard.press('n');
  await page.mouse.click(x + 100, y - 100);
  await page.keyboard.type('Warmer light', { delay: 20 });
  expect(await page.textContent('.note')).toBe('Warmer light');
  // The widget reports each key it hears, so an empty list means that neither text lost a letter
  // to it, nor the Enter and the 'n' in between.
  expect(await heard()).toEqual([]);
  expect(await frames()).toBe(1);
});

test('a widget whose page goes to what nobody can show is stopped, and a link there does nothing', async () => {
  const { page } = app;
  const address = 'mailto:someone@example.com';
  await run([{ html: `<a href="${address}" style="position: fixed; inset: 0">Write to me</a>` }], true);
  await pressWidget(100, 100);
  // The frame is there from the start, so polling for it would pass at once; the fixed wait gives
  // a wrong stop time to happen.
  await wait(300);
  expect(await frames()).toBe(1);
  // The same address as before, but now the page itself goes there without a press, which ends the
  // widget.
  await run([{ js: `location.href = '${address}'` }]);
  await expect.poll(frames).toBe(0);
  expect(await page.textContent('#toast')).toBe('This widget was stopped because it tried to open another page.');
});

test('a widget neither takes the keyboard nor opens its menu unasked', async () => {
  const js = `setInterval(() => {
    window.focus();
    document.querySelector('input').focus();
    parent.postMessage({ type: 'quillfen-widget-menu', x: 0, y: 0 }, '*');
  }, 20);`;
  // Without the second argument the widget is never pressed, so nothing entitles it to the
  // keyboard. The 300 ms cover about fifteen of its attempts.
  await run([{ html: '<input>', js }]);
  await wait(300);
  expect(await app.page.evaluate(() => document.activeElement!.tagName)).not.toBe('IFRAME');
  expect(await app.page.locator('[role=menu][aria-label=Widget]').count()).toBe(0);
});

// The library of the other tests takes a crashed frame for a crashed page.
test('a widget that crashes says so, and shows how it last looked', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
  const { core, ended, port } = await startCore({ profile });
  try {
    const page = await attach(port);
    await page.run(async () => {
      const code = { version: 1, html: 'Alive', css: '', js: '', presentation: 'frame' } as const;
      await board.widgets('saveToLibrary', { name: 'Short-lived', group: '', code });
      // Looks again every 50 ms and has no limit of its own; if the element never comes, the
      // test's own time limit ends the wait.
      const find = async (selector: string): Promise<HTMLElement> => {
        const found = document.querySelector<HTMLElement>(selector);
        if (found) return found;
        await new Promise((next) => setTimeout(next, 50));
        return find(selector);
      };
      (await find('#widgets-open')).dispatchEvent(new MouseEvent('contextmenu'));
      (await find('.widget-library .list-row > button:nth-child(2)')).click();
      (await find('.widget-choices > button')).click();
    });
    const widget = await attach(port, 'http://vqwidget-');
    const picture = () =>
      page.run(async () => {
        const { id: key } = document.querySelector<HTMLElement>('.widget-reference')!.dataset;
        const kept = await board.widgets('readSnapshot', { key: key! });
        return kept.ok && kept.value;
      });
    // The crash has to wait until a picture is kept, or there would be no last look to show. Until
    // then `picture` gives no data address and the poll goes on.
    await expect.poll(picture).toMatch(/^data:/);
    // Not awaited, because a page that crashes may never answer.
    void widget.send('Page.crash');
    const look = () =>
      page.run(() => [
        document.getElementById('toast')!.textContent,
        document.querySelector<HTMLImageElement>('.widget-body img')?.alt,
      ]);
    await expect.poll(look).toEqual(['This widget was stopped because it crashed.', 'Last widget preview']);
  } finally {
    // The profile can be removed only when the core has ended; the retries cover files that are
    // released a little later.
    core.kill();
    await ended;
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
});
