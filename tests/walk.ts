// Presses everything that can be pressed, and what opens then as well. After each press it types a word and takes back a
// letter, as somebody who goes on writing, and tells where that didn't end in one text field or nowhere.

import type { ElementHandle, Frame, Page } from 'playwright-core';

type Walk = {
  readonly page: Page;
  /** What is pressed stands in it. */
  readonly frame?: Page | Frame;
  /** A selector of all that belongs to the walk, such as "#board-chat, dialog, [popover]". */
  readonly within: string;
  /** Puts everything in its first state. */
  reset(): Promise<unknown>;
  /** What the keys have changed where they had no business. */
  fault?(): Promise<string | undefined>;
  /** Here is always a place to write, unless a dialog or a menu is open. */
  readonly isWritten?: boolean;
  /** By their names: what leads out of the page, or does the same as another. */
  readonly leaveOut?: RegExp;
  /** So many presses in a row. */
  readonly depth?: number;
};

const word = 'hello';
declare const written: Map<EventTarget, string>;

/** Answers a line for each place in which keys went astray, with the way there. */
export async function walk(given: Walk): Promise<string[]> {
  const { page, frame = page, within, reset, fault, isWritten = false, leaveOut, depth = 3 } = given;
  const buttons = `:is(${within}) :is(button:enabled, summary, [role=button], [role=menuitem], [role=tab])`;
  const settled = () => frame.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done, 30))));
  const shown = async (): Promise<Map<string, ElementHandle>> => {
    const found = await frame.$$(buttons);
    const names = await frame.$$eval(buttons, (all) =>
      (all as HTMLElement[]).map((each) =>
        each.checkVisibility({ visibilityProperty: true }) && !each.closest('[inert]')
          ? each.ariaLabel || each.title || each.textContent!.trim()
          : '',
      ),
    );
    return new Map(names.flatMap((name, at) => (name ? [[name, found[at]!]] : [])));
  };

  const faults: string[] = [];
  const known = new Set<string>();
  const ways: string[][] = [[]];
  for (const way of ways) {
    await reset();
    let isThere = true;
    for (const name of way) {
      const button = (await shown()).get(name);
      isThere &&= await Promise.resolve(button?.click({ timeout: 1000 })).then(
        () => !!button,
        () => false,
      );
      await settled();
    }
    if (process.env['WALK']) console.log(way.join(' › '), isThere);
    if (!isThere) continue;
    if (way.length < depth)
      for (const name of (await shown()).keys()) {
        if (known.has(name) || leaveOut?.test(name)) continue;
        known.add(name);
        ways.push([...way, name]);
      }
    if (!way.length) continue;
    await frame.evaluate(listen);
    await page.keyboard.type(word);
    await page.keyboard.press('Backspace');
    await settled();
    const texts = await frame.evaluate(() => [...written.values()]);
    const isNowhere = !texts.length && (!isWritten || (await frame.$('dialog[open], :popover-open')));
    const isLost = !isNowhere && (texts.length !== 1 || texts[0] !== word);
    const wrong = (isLost && `wrote ${JSON.stringify(texts)}`) || (await fault?.());
    if (wrong) faults.push(`${way.join(' › ')}: ${wrong}`);
  }
  return faults;
}

/** To what is written from now on, in which field. */
function listen(): void {
  if (!('written' in globalThis))
    addEventListener(
      'beforeinput',
      ({ target, data }) => data && target && written.set(target, (written.get(target) ?? '') + data),
      true,
    );
  Object.assign(globalThis, { written: new Map() });
}
