// Widgets may hold code from anywhere. One that takes up the computer's memory or a processor is ended with its process.

import { setTimeout as wait } from 'node:timers/promises';
import { succeeds } from '../model/succeeds.ts';
import { end, type Watch } from './costs.ts';
import type { Devtools } from './devtools.ts';
import { sizesOf } from './memory.ts';
import { drawsName, type LostFrame } from './page/setup.ts';

/** A widget's frame with its own session, and that of the page around it. */
export type WidgetFrame = { session: string; address: string; page: string };

/** In milliseconds. */
const pace = 1000;
const longestSilence = 10_000;
/** Of a second: whoever is silent and leaves the processor to others only waits for it. */
const leastBusy = 100;
/** In bytes. */
const mostMemory = 2 ** 30;
/** What any page takes, and how much more than that all widgets may take together. */
const usual = 2 ** 28;
const mostTogether = 2 ** 31;
/** Until what was drawn for a widget that is gone has been given back, in milliseconds. */
const clearing = 3000;

export function watchWidgets(
  devtools: Devtools,
  { effortOf, processes }: Watch,
  widgets: () => readonly WidgetFrame[],
  stopped: (widget: WidgetFrame, how: LostFrame['how']) => void,
): void {
  const asked = new Set<string>();
  /** Large processes that show no widget, such as the board's. */
  const others = new Set<number>();

  const processOf = async ({ page, address }: WidgetFrame): Promise<number | undefined> =>
    (await processes(page)).find(({ url }) => url === address)?.processId;

  function stop(widget: WidgetFrame, id: number, how: LostFrame['how']): void {
    stopped(widget, how);
    end(id);
  }

  async function hear(widget: WidgetFrame): Promise<void> {
    const started = performance.now();
    const hasAnswered = await devtools
      .send('Runtime.evaluate', { expression: '0' }, widget.session, longestSilence)
      .then(
        () => true,
        () => performance.now() - started < longestSilence,
      );
    const id = hasAnswered ? undefined : await processOf(widget);
    const before = id && (await effortOf(id));
    if (!id || before === undefined) return;
    // One that only had to wait has an answer by now.
    const isBack = await succeeds(devtools.send('Runtime.evaluate', { expression: '0' }, widget.session, 1000));
    if (!isBack && ((await effortOf(id)) ?? 0) - before > leastBusy) stop(widget, id, 'silent');
  }

  async function weigh(running: readonly WidgetFrame[]): Promise<void> {
    const { processInfo } = await devtools.send('SystemInfo.getProcessInfo');
    const renderers = processInfo.flatMap(({ id, type }) => (type === 'renderer' && !others.has(id) ? id : []));
    const sizes = [...(await sizesOf(renderers))].sort(([, one], [, other]) => other - one);
    const least = beyondUsual(sizes) > mostTogether ? usual : mostMemory;
    const large = sizes.filter(([, size]) => size > least);
    const shown = new Map<number | undefined, WidgetFrame>();
    for (const widget of large.length ? running : []) shown.set(await processOf(widget), widget);
    let together = beyondUsual(large.filter(([id]) => shown.has(id)));
    for (const [id, size] of large) {
      const widget = shown.get(id);
      if (!widget) others.add(id);
      else if (size > mostMemory || together > mostTogether) {
        together -= size - usual;
        stop(widget, id, 'full');
      }
    }
  }

  /** What the process that draws for all held as each of them began, the last one at the end. */
  const begun = new Map<string, number>();

  /** What widgets draw by themselves lies there, and nobody can tell whose it is: only since when. */
  async function weighDrawn(running: readonly WidgetFrame[]): Promise<void> {
    const { processInfo } = await devtools.send('SystemInfo.getProcessInfo');
    const { id } = processInfo.find(({ type }) => type === 'GPU') ?? {};
    const size = id && (await sizesOf([id])).get(id);
    if (!size) return;
    for (const session of begun.keys())
      if (!running.some((widget) => widget.session === session)) begun.delete(session);
    for (const { session } of running) if (!begun.has(session)) begun.set(session, size);
    const grown = size - Math.min(...begun.values());
    if (grown < mostMemory) return;
    for (const [session, before] of [...begun].reverse()) {
      const widget = running.find((each) => each.session === session)!;
      // Whoever came when most of it was there already has no part in it.
      if (size - before < grown / 2 || !(await draws(widget))) continue;
      stopped(widget, 'full');
      await wait(clearing, undefined, { ref: false });
      return;
    }
  }

  /** One that doesn't answer may. */
  const draws = ({ session }: WidgetFrame): Promise<boolean> =>
    devtools.send('Runtime.evaluate', { expression: `window.${drawsName}()` }, session, 1000).then(
      ({ result }) => result.value !== false,
      () => true,
    );

  const beyondUsual = (sizes: readonly (readonly [id: number, size: number])[]): number =>
    sizes.reduce((sum, [, size]) => sum + Math.max(0, size - usual), 0);

  const ways = [weigh, weighDrawn];
  const busy = new Set<(typeof ways)[number]>();
  setInterval(() => {
    const running = widgets();
    if (!running.length) return;
    for (const widget of running) {
      const { session } = widget;
      if (asked.has(session)) continue;
      asked.add(session);
      hear(widget)
        .catch(() => {})
        .finally(() => asked.delete(session));
    }
    for (const way of ways) {
      if (busy.has(way)) continue;
      busy.add(way);
      way(running)
        .catch(() => {})
        .finally(() => busy.delete(way));
    }
  }, pace).unref();
}
