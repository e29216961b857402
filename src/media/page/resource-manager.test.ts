/*
 * Runs the media budget without a browser. `row` joins fake media to a manager, and each notes the
 * plan it is told. `look` changes the view they share, lets the delayed refresh run and gives one
 * letter per medium, so that a test reads the whole board as a string. Stills carry over from one
 * look to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { board, item } from '../../../tests/small-scene.ts';
import type { Item } from '../../model/scene.ts';
import { awayMemory, type MediaTier, type ResourcePlan, stillBytes, stillMemory } from '../resource-policy.ts';
import { type BudgetView, type Medium, ResourceManager } from './resource-manager.ts';

beforeEach(() => {
  vi.useFakeTimers();
  // The manager calls `window.setTimeout`, and a pixel ratio of 1 makes the sizes of stills equal
  // to the pixels seen.
  vi.stubGlobal('window', globalThis);
  vi.stubGlobal('devicePixelRatio', 1);
});
afterEach(() => void vi.useRealTimers());

/** Media in a row, 200 pixels each, that obey. */
function row(count: number, fields: Partial<Item> = {}) {
  const items = Array.from({ length: count }, (_, at) =>
    item(String(at), { x: at * 200, w: 200, h: 200, assetId: 'a', ...fields }),
  );
  const view = {
    scene: board({ items }),
    camera: { x: 0, y: 0, z: 1 },
    width: 1000,
    height: 800,
    selected: new Set<string>(),
    focus: undefined as string | undefined,
    hidden: () => false,
  } satisfies BudgetView;
  const stats = vi.fn();
  const order: string[] = [];
  const budget = new ResourceManager(() => view, { refresh() {}, setActive() {} }, stats);
  const media = items.map((record) => {
    const player = { paused: true, pause: () => void (player.paused = true) };
    const medium = {
      item: record,
      holds: 'none' as MediaTier,
      plan: undefined as ResourcePlan | undefined,
      show(plan: ResourcePlan) {
        medium.plan = plan;
        medium.holds = plan.tier === 'none' && plan.still ? 'preview' : plan.tier;
        if (medium.holds !== 'none') order.push(record.id);
      },
      player,
    };
    budget.join(medium satisfies Medium);
    return medium;
  });
  /** Of each medium: in full, as a preview, resting with a still, or with nothing. */
  const look = (to: Partial<typeof view>): string => {
    Object.assign(view, to);
    budget.schedule();
    // The manager refreshes 80 milliseconds after a change; with less, the old plans would be
    // read.
    vi.advanceTimersByTime(80);
    return media.map(({ plan }) => (plan?.tier === 'none' && plan.still ? 's' : (plan?.tier[0] ?? 'n'))).join('');
  };
  return { budget, media, look, stats, order };
}

test('a small board loads everything, a large one what is near the view', () => {
  expect(row(10).look({})).toBe('f'.repeat(10));
  // Items 0 to 4 fill the 1000 pixels; item 5 begins right at the edge and loads, too.
  expect(row(30).look({})).toBe(`${'f'.repeat(6)}${'n'.repeat(24)}`);
});

test('of all that is in view, the 48 nearest to its middle are loaded, and the others keep a still', () => {
  const { look, stats } = row(60);
  // At this zoom the row is 60 × 200 / 12 = 1000 pixels wide, just as the view.
  const all = { camera: { x: 0, y: 390, z: 1 / 12 } };
  expect(look(all)).toBe(`${'s'.repeat(6)}${'p'.repeat(48)}${'s'.repeat(6)}`);
  // The selected one takes one of the 48 places, so item 6 falls back to a still. The 59 previews
  // below are 47 loaded ones and 12 that rest with a still.
  expect(look({ selected: new Set(['59']) })).toBe(`${'s'.repeat(7)}${'p'.repeat(47)}${'s'.repeat(5)}f`);
  expect(stats).toHaveBeenLastCalledWith({ optimizing: true, loaded: 1, total: 60, previews: 59, left: 0 });
});

test('what is selected loads first, then what is nearest to the middle', () => {
  const { look, order } = row(30);
  look({ selected: new Set(['4']) });
  // The middle is at 500. The centre of 2 lies there, those of 1 and 3 are 200 pixels away, that
  // of 0 is 400 and that of 5 is 600. Equal ones keep the order in which they joined.
  expect(order.join(' ')).toBe('4 2 1 3 0 5');
});

test('all stills stay within their memory: each in view has one, and so have many that were', () => {
  const { look, media } = row(1000);
  const bytes = (from: number, to: number) =>
    media.slice(from, to).reduce((sum, { plan }) => sum + stillBytes(plan!.still, { w: 1, h: 1 }), 0);
  // Seen 800 pixels large each, as in a pile.
  const near = (from: number, count: number) =>
    look({ camera: { x: -from * 800, y: 0, z: 4 }, width: count * 800 - 300 });
  expect(near(0, 500)).toBe(`${'s'.repeat(226)}${'f'.repeat(48)}${'s'.repeat(226)}${'n'.repeat(500)}`);
  expect(media[250]!.plan!.still).toBe(800);
  expect(bytes(0, 1000)).toBeLessThan(stillMemory);
  // Of items 500 to 549, now in view, the two outermost rest. The `s` before them is item 499,
  // which has left the view and kept its still.
  expect(near(500, 50)).toMatch(/ssf{48}sn+$/);
  expect(bytes(0, 499)).toBeLessThan(awayMemory);
  expect(bytes(0, 499)).toBeGreaterThan(awayMemory * 0.9);
});

test('two videos play at a time, one with Memory Saver on; the one just started goes first, then the focused one', () => {
  const { budget, media, look } = row(5, { type: 'video' });
  // Needed first: `limitPlayback` does nothing until a refresh has found the board budgeted.
  look({ focus: '0' });
  const play = (at: number) => {
    media[at]!.player.paused = false;
    budget.limitPlayback(media[at]);
    return media.flatMap(({ player }, place) => (player.paused ? [] : [place]));
  };
  // Each call goes on with the players as the last one left them: when 2 starts, 0 stays because
  // it has the focus, and 1 is paused.
  expect([play(0), play(1), play(2)]).toEqual([[0], [0, 1], [0, 2]]);
  budget.setMode('saver');
  expect(play(3)).toEqual([3]);
});

test('of films whose pictures are huge, few have their files open', () => {
  const { look, media } = row(30, { type: 'video' });
  for (const medium of media) Object.assign(medium, { movingPixels: 8192 ** 2 });
  // Two such films fit into the limit on moving pixels, a third doesn't: the selected 4 stays
  // loaded, then 2, which lies in the middle.
  expect(look({ selected: new Set(['4']) })).toBe(`ssfsfs${'n'.repeat(24)}`);
});

test('in the background a large board shows stills alone, and a small one stays as it is', () => {
  for (const [count, expected] of [
    [30, `${'s'.repeat(6)}${'n'.repeat(24)}`],
    [5, 'f'.repeat(5)],
  ] as const) {
    const { budget, look } = row(count);
    // This schedules a refresh already, and `look` waits for that same one.
    budget.setActive(false);
    expect(look({})).toBe(expected);
  }
});
