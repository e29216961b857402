// Widgets may hold code from anywhere. One that takes up the computer's memory or a processor is ended with its process.

import { setTimeout as wait } from 'node:timers/promises';
import { end, type Watch } from './costs.ts';
import type { Devtools } from './devtools.ts';
import { sizesOf } from './memory.ts';
import type { LostFrame } from './page/setup.ts';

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
    const started = Date.now();
    const hasAnswered = await devtools
      .send('Runtime.evaluate', { expression: '0' }, widget.session, longestSilence)
      .then(
        () => true,
        () => Date.now() - started < longestSilence,
      );
    const id = hasAnswered ? undefined : await processOf(widget);
    const before = id && (await effortOf(id));
    if (!id || before === undefined) return;
    await wait(1000, undefined, { ref: false });
    if (((await effortOf(id)) ?? 0) - before > leastBusy) stop(widget, id, 'silent');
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

  const beyondUsual = (sizes: readonly (readonly [id: number, size: number])[]): number =>
    sizes.reduce((sum, [, size]) => sum + Math.max(0, size - usual), 0);

  let isWeighing = false;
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
    if (isWeighing) return;
    isWeighing = true;
    weigh(running)
      .catch(() => {})
      .finally(() => (isWeighing = false));
  }, pace).unref();
}
