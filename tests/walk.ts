// Presses everything that can be pressed, and what opens then as well. After each press it types a word and takes back a
// letter, as somebody who goes on writing, and tells where that didn't end in one text field or nowhere.

import type { Frame, Locator, Page } from 'playwright-core';
import { pressAtOnce } from './at-once.ts';

type Walk = {
  readonly page: Page;
  /** What is pressed stands in it. */
  readonly frame?: Page | Frame;
  /** A selector of all that belongs to the walk, such as "#board-chat, dialog, [popover]". */
  readonly within: string;
  /** Puts everything in its first state. */
  reset(): Promise<unknown>;
  /** What the keys must leave as it is. */
  watched?(): Promise<string>;
  /** Here is always a place to write, unless a dialog or a menu is open. */
  readonly isWritten?: boolean;
  /** By their names: what leads out of the page, or does the same as another. */
  readonly leaveOut?: RegExp;
  /** A selector, for the same. */
  readonly without?: string;
  /** A selector: what shows its buttons only below the pointer. */
  readonly hover?: string;
  /** The last press is a key, and the word comes right behind it, while the page is busy. */
  readonly isAtOnce?: boolean;
  /** So many presses in a row. */
  readonly depth?: number;
  /** Which of so many parts, by what is pressed first: a long walk is several tests. */
  readonly part?: readonly [at: number, of: number];
};

declare const written: Map<EventTarget, string>;

/** Answers a line for each place in which keys went astray, with the way there. */
export async function walk(given: Walk): Promise<string[]> {
  const {
    page,
    frame = page,
    within,
    reset,
    watched,
    isWritten = false,
    leaveOut,
    without = '.none',
    hover,
    isAtOnce = false,
    depth = 3,
    part: [at, of] = [1, 1],
  } = given;
  const above = 'dialog[open], :popover-open';
  const kinds = 'button:enabled, summary, [role=button], [role=menuitem], [role=tab]';
  const buttons = `:is(${within}) :is(${kinds}):not(${without})`;
  const settled = () => frame.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done, 30))));
  /** The names of what can be pressed now; empty for what isn't seen. */
  const shown = async (): Promise<string[]> => {
    if (hover) await frame.hover(hover, { timeout: 1000 }).catch(() => {});
    return frame.$$eval(buttons, (all) =>
      (all as HTMLElement[]).map((each) =>
        each.checkVisibility({ visibilityProperty: true }) && !each.closest('[inert]')
          ? each.ariaLabel || each.title || each.textContent!.trim()
          : '',
      ),
    );
  };
  const find = async (name: string): Promise<Locator | undefined> => {
    const at = (await shown()).indexOf(name);
    return at < 0 ? undefined : frame.locator(buttons).nth(at);
  };
  const isDone = (work: Promise<unknown> | undefined): Promise<boolean> =>
    Promise.resolve(work).then(
      () => !!work,
      () => false,
    );

  const faults: string[] = [];
  const known = new Set<string>();
  const ways: string[][] = [[]];
  const goOn = async (way: readonly string[]): Promise<void> => {
    if (way.length === depth) return;
    for (const name of await shown()) {
      if (!name || known.has(name) || leaveOut?.test(name)) continue;
      known.add(name);
      if (way.length || known.size % of === at % of) ways.push([...way, name]);
    }
  };
  for (const way of ways) {
    await reset();
    let isThere = true;
    for (const name of isAtOnce ? way.slice(0, -1) : way) {
      isThere &&= await isDone((await find(name))?.click({ timeout: 1000 }));
      await settled();
    }
    const last = way.at(-1);
    if (last === undefined) await goOn(way);
    if (last === undefined || !isThere) continue;
    await frame.evaluate(listen);
    const before = await watched?.();
    // A space would press the button again.
    const word = isWritten && !isAtOnce && !(await frame.$(above)) ? ' hello' : 'hello';
    if (isAtOnce) {
      if (!(await isDone((await find(last))?.focus({ timeout: 1000 })))) continue;
      await pressAtOnce(page, 'Enter', ...word, 'Backspace');
      await settled();
      await goOn(way);
    } else {
      await goOn(way);
      await page.keyboard.type(word);
      await page.keyboard.press('Backspace');
      await settled();
    }
    const texts = await frame.evaluate(() => [...written.values()]);
    const isNowhere = !texts.length && (!isWritten || (await frame.$(above)));
    const isLost = !isNowhere && (texts.length !== 1 || texts[0] !== word);
    const after = await watched?.();
    if (isLost) faults.push(`${way.join(' › ')}: wrote ${JSON.stringify(texts)}`);
    if (after !== before) faults.push(`${way.join(' › ')}: ${before} became ${after}`);
  }
  if (ways.length === 1) throw new Error('There is nothing to press.');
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
