// The media budget at work: after every change of the view it decides which media are loaded and how large a still all
// others keep, and tells those for which that differs. The rules stand in ../resource-policy.ts. Originals are never
// deleted: what rests only leaves the page's memory.

import { turnedBounds } from '../../model/rotation.ts';
import type { Camera, Item, Scene } from '../../model/scene.ts';
import { withSceneIndex } from '../../model/scene-index.ts';
import {
  awayMemory,
  fitStills,
  largestStill,
  type MediaMode,
  type MediaTier,
  mostMovingPixels,
  type ResourcePlan,
  resourcePlan,
  saverEnabled,
  stillBytes,
  stillMemory,
  stillSize,
} from '../resource-policy.ts';
import type { GifPlayback } from './gif-playback.ts';

/** One item's medium. The page that shows it keeps these for the budget. */
export type Medium = {
  readonly item: Item;
  /** What it keeps in memory: the original, a still, or nothing. */
  readonly holds: MediaTier;
  /** Brings it in line. Called again while the plan stays the same. */
  show(plan: ResourcePlan): void;
  /** Of a large GIF, or a film whose file is open: how many its picture has. */
  readonly movingPixels?: number;
  readonly player?: Pick<HTMLVideoElement, 'paused' | 'pause'>;
};

export type BudgetView = {
  readonly scene: Scene;
  readonly camera: Camera;
  /** The viewport, in CSS pixels. */
  readonly width: number;
  readonly height: number;
  readonly selected: ReadonlySet<string>;
  /** The item that fills the window or is under review. */
  readonly focus: string | undefined;
  hidden(item: Item): boolean;
};

export type MediaStats = {
  readonly optimizing: boolean;
  /** Originals in memory, of all media on the board. */
  readonly loaded: number;
  readonly total: number;
  readonly previews: number;
  /** Media that have left the view since the page began. The browser keeps them decoded. */
  readonly left: number;
};

/** On a board that is budgeted. */
const mostLoaded = 48;
const pause = 80;

/** What the budget knows of a medium. */
type Kept = {
  readonly medium: Medium;
  /** Of the refresh under way; there are too many media to keep the plans until the next one. */
  plan: ResourcePlan;
  /** What the last refresh let it load. */
  tier: MediaTier;
  /** The size of its still, in pixels of the longer side. */
  still: number;
  /** The last refresh that found it in view. */
  seen: number;
  /** Told that it is out of view. While it keeps nothing there is no more to tell it. */
  isAway: boolean;
};

/** Until the first refresh: on a large board, to plan each one as it comes would take long. */
const unplanned: ResourcePlan = {
  optimizing: true,
  visible: false,
  priority: false,
  tier: 'none',
  distance: 0,
  pixels: 0,
  close: false,
  still: 0,
};

/** What has priority comes first, then what is nearest to the middle. */
const urgency = ({ priority, distance }: ResourcePlan): number => (priority ? -1 : distance);

function show(kept: Kept): void {
  const { medium, plan } = kept;
  medium.show(plan);
  kept.isAway = !plan.visible && !plan.still;
}

/** Of more media than may be loaded at a time, those that are less urgent rest. */
function limitLoaded(plans: readonly ResourcePlan[]): void {
  const wanted = plans.filter(({ tier }) => tier !== 'none');
  if (wanted.length <= mostLoaded) return;
  const last = Float64Array.from(wanted, urgency).sort()[mostLoaded - 1]!;
  const isNearer = (plan: ResourcePlan): boolean => urgency(plan) < last;
  // Several may lie as far away as the last.
  let room = mostLoaded - wanted.filter(isNearer).length;
  for (const plan of wanted) if (!isNearer(plan) && (urgency(plan) > last || room-- <= 0)) plan.tier = 'none';
}

/** A few large films or GIFs fill the memory as well. The most urgent one always moves. */
function limitMoving(media: readonly Kept[]): void {
  const moving = media.filter(({ medium, plan }) => medium.movingPixels && plan.tier !== 'none');
  let room = mostMovingPixels;
  for (const { medium, plan } of moving.sort((a, b) => urgency(a.plan) - urgency(b.plan))) {
    if (room < medium.movingPixels! && room < mostMovingPixels) plan.tier = 'none';
    else room -= medium.movingPixels!;
  }
}

/** Parts in view take as much memory as they are seen large. Of pictures that lie on each other, the upper ones have theirs. */
function shareView(media: readonly Kept[], { scene, camera, width, height }: BudgetView): void {
  const isClose = ({ visible, pixels }: ResourcePlan): boolean => visible && pixels * devicePixelRatio > largestStill;
  const close = new Map(media.flatMap(({ medium, plan }) => (isClose(plan) ? [[medium.item, plan]] : [])));
  if (!close.size) return;
  const within = (start: number, length: number, most: number): number =>
    Math.max(0, Math.min(start + length, most) - Math.max(start, 0));
  let room = width * height;
  for (const item of scene.items.toReversed()) {
    const plan = close.get(item);
    if (!plan) continue;
    plan.close = room > 0;
    const { x, y, z } = camera;
    const box = turnedBounds(item, item.rotation);
    room -= within(box.x * z + x, box.w * z, width) * within(box.y * z + y, box.h * z, height);
  }
}

export class ResourceManager {
  mode: MediaMode = 'auto';
  /** The window is in the foreground. */
  active = true;
  /** Is the board budgeted? As the last refresh found it. */
  optimizing = false;

  readonly #view: () => BudgetView;
  readonly #gifs: Pick<GifPlayback, 'refresh' | 'setActive'>;
  readonly #onStats: (stats: MediaStats) => void;
  /** By item. */
  readonly #media = new Map<string, Kept>();
  #looks = 0;
  #left = 0;
  #timer = 0;

  constructor(
    view: () => BudgetView,
    gifs: Pick<GifPlayback, 'refresh' | 'setActive'>,
    onStats: (stats: MediaStats) => void,
  ) {
    this.#view = view;
    this.#gifs = gifs;
    this.#onStats = onStats;
  }

  /** Takes care of a medium until the answer is called. What may load at once does so. */
  join(medium: Medium): void {
    const { item } = medium;
    const kept: Kept = { medium, plan: unplanned, tier: 'none', still: 0, seen: 0, isAway: false };
    this.#media.set(item.id, kept);
    if (this.initialLoad(item)) medium.show(this.plan(item));
    this.schedule();
  }

  leave(medium: Medium): void {
    const { id } = medium.item;
    if (this.#media.get(id)?.medium === medium) this.#media.delete(id);
  }

  /** `still` is the size of the one that the item has. */
  plan(item: Item, view = this.#view(), still?: number): ResourcePlan {
    const { scene, camera, width, height, selected, focus } = view;
    const priority = item.id === focus || (selected.size === 1 && selected.has(item.id));
    const board = { mode: this.mode, scene, camera, width, height, priority, active: this.active, hidden: false };
    let plan = resourcePlan(item, board);
    // Asked last: only for what lies in view does it matter, and it is the costly question.
    if (plan.visible && view.hidden(item)) {
      board.hidden = true;
      plan = resourcePlan(item, board);
    }
    if (plan.visible || plan.tier !== 'none') plan.still = stillSize(plan.pixels * devicePixelRatio, still);
    return plan;
  }

  /** May a new element load its medium at once? Otherwise the next refresh decides. */
  initialLoad(item: Item): boolean {
    const { scene, camera } = this.#view();
    return !saverEnabled(this.mode, scene, camera.z) && this.plan(item).tier !== 'none';
  }

  setMode(mode: unknown): void {
    this.mode = mode === 'saver' || mode === 'full' ? mode : 'auto';
    this.schedule();
  }

  setActive(active: boolean): void {
    this.active = active;
    this.#gifs.setActive(active);
    this.schedule();
  }

  schedule(): void {
    this.#timer ||= window.setTimeout(() => this.refresh(), pause);
  }

  refresh(): void {
    clearTimeout(this.#timer);
    this.#timer = 0;
    const view = this.#view();
    withSceneIndex(view.scene, () => this.#apply(view));
    this.limitPlayback();
    this.#tell(view);
  }

  #apply(view: BudgetView): void {
    this.#looks++;
    this.optimizing = saverEnabled(this.mode, view.scene, view.camera.z);
    const media = [...this.#media.values()];
    for (const kept of media) {
      kept.plan = this.plan(kept.medium.item, view, kept.still);
      if (kept.plan.visible) kept.seen = this.#looks;
      else if (kept.still && kept.seen === this.#looks - 1) this.#left++;
    }
    if (this.optimizing) {
      limitLoaded(media.map(({ plan }) => plan));
      limitMoving(media);
    }
    this.#shareStills(media);
    shareView(media, view);
    const wanted: Kept[] = [];
    for (const kept of media) {
      const { medium, plan, still, isAway } = kept;
      kept.still = plan.still;
      kept.tier = plan.tier;
      if (plan.still > still || (this.optimizing && plan.tier !== 'none')) wanted.push(kept);
      else if (plan.visible || medium.holds !== 'none' || !isAway) show(kept);
    }
    // In this order they load.
    wanted.sort((a, b) => urgency(a.plan) - urgency(b.plan)).forEach(show);
    for (const kept of media) kept.plan = unplanned;
    this.#gifs.refresh();
  }

  /** What is in view has a still as large as it is seen. What has left it keeps its own while there is room. */
  #shareStills(media: readonly Kept[]): void {
    let room = stillMemory;
    const away: Kept[] = [];
    for (const kept of media) {
      if (kept.plan.still) room -= stillBytes(kept.plan.still, kept.medium.item);
      else if (kept.still) away.push(kept);
    }
    if (room < 0) {
      const seen = media.filter(({ plan }) => plan.still).sort((a, b) => urgency(a.plan) - urgency(b.plan));
      room = fitStills(seen.map(({ plan, medium }) => [plan, medium.item]));
    }
    room = Math.min(room, awayMemory);
    // Many small ones show the whole board at once when the user steps back.
    for (const { plan, still, medium } of away.sort((a, b) => a.still - b.still || b.seen - a.seen)) {
      room -= stillBytes(still, medium.item);
      if (room > 0) plan.still = still;
    }
  }

  /** Does a GIF on the board show large enough to run? None does on the card of a folded group. */
  gifCanAnimate(visible: HTMLElement): boolean {
    if (!this.optimizing) return true;
    const id = visible.closest<HTMLElement>('.reference')?.dataset['id'];
    return this.#media.get(id ?? '')?.tier === 'full';
  }

  /** Only so many videos play at a time on a budgeted board: the one just started first, then the focused one. */
  limitPlayback(started?: Medium): void {
    if (!this.optimizing) return;
    const { focus } = this.#view();
    const rank = (medium: Medium): number => (medium === started ? 0 : medium.item.id === focus ? 1 : 2);
    const media = [...this.#media.values()].map(({ medium }) => medium);
    const playing = media.filter(({ player }) => player && !player.paused);
    playing.sort((a, b) => rank(a) - rank(b));
    for (const { player } of playing.slice(this.mode === 'saver' ? 1 : 2)) player!.pause();
  }

  #tell({ scene }: BudgetView): void {
    const counts = { full: 0, preview: 0, none: 0 };
    for (const { medium } of this.#media.values()) counts[medium.holds]++;
    let total = 0;
    for (const { type } of scene.items) if (type !== 'note') total++;
    const { full: loaded, preview: previews } = counts;
    this.#onStats({ optimizing: this.optimizing, loaded, total, previews, left: this.#left });
  }
}
