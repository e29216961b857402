// The media budget at work: after every change of the view it decides which media are loaded and how large a still all
// others keep, and tells those for which that differs. The rules stand in ../resource-policy.ts. Originals are never
// deleted: what rests only leaves the page's memory.

import type { Camera, Item, Scene } from '../../model/scene.ts';
import { withSceneIndex } from '../../model/scene-index.ts';
import {
  fitStills,
  type MediaMode,
  type MediaTier,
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
  /** Stills let go since the page began. */
  readonly dropped: number;
};

/** On a board that is budgeted. */
const mostLoaded = 48;
const pause = 80;

/** What has priority comes first, then what is nearest to the middle. */
const urgency = ({ priority, distance }: ResourcePlan): number => (priority ? -1 : distance);

export class ResourceManager {
  mode: MediaMode = 'auto';
  /** The window is in the foreground. */
  active = true;
  /** Is the board budgeted? As the last refresh found it. */
  optimizing = false;

  readonly #view: () => BudgetView;
  readonly #gifs: Pick<GifPlayback, 'refresh' | 'setActive'>;
  readonly #onStats: (stats: MediaStats) => void;
  readonly #media = new Map<string, Medium>();
  /** Of the last refresh. */
  readonly #plans = new Map<Medium, ResourcePlan>();
  /** The stills that media may keep, in pixels of the longer side; those that were last in view stand last. */
  readonly #stills = new Map<Medium, number>();
  /** Told that they are out of view. While they keep nothing there is no more to tell them. */
  readonly #away = new Set<Medium>();
  #dropped = 0;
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
  join(medium: Medium): () => void {
    const { id } = medium.item;
    this.#media.set(id, medium);
    if (this.initialLoad(medium.item)) medium.show(this.plan(medium.item));
    this.schedule();
    return () => {
      this.#stills.delete(medium);
      this.#plans.delete(medium);
      this.#away.delete(medium);
      if (this.#media.get(id) === medium) this.#media.delete(id);
    };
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
    this.optimizing = saverEnabled(this.mode, view.scene, view.camera.z);
    for (const medium of this.#media.values())
      this.#plans.set(medium, this.plan(medium.item, view, this.#stills.get(medium)));
    if (this.optimizing) this.#limitLoaded();
    const before = new Map(this.#stills);
    this.#shareStills();
    const wanted: [Medium, ResourcePlan][] = [];
    for (const [medium, plan] of this.#plans)
      if (plan.still > (before.get(medium) ?? 0) || (this.optimizing && plan.tier !== 'none'))
        wanted.push([medium, plan]);
      else if (plan.visible || medium.holds !== 'none' || !this.#away.has(medium)) this.#show(medium, plan);
    // In this order they load.
    wanted.sort(([, a], [, b]) => urgency(a) - urgency(b));
    for (const each of wanted) this.#show(...each);
    this.#gifs.refresh();
  }

  #show(medium: Medium, plan: ResourcePlan): void {
    medium.show(plan);
    if (plan.visible || plan.still) this.#away.delete(medium);
    else this.#away.add(medium);
  }

  /** What is in view has a still as large as it is seen. What was in view keeps its own while there is room. */
  #shareStills(): void {
    let room = stillMemory;
    const seen: [ResourcePlan, Item][] = [];
    for (const [medium, plan] of this.#plans) {
      if (!plan.still) continue;
      room -= stillBytes(plan.still, medium.item);
      seen.push([plan, medium.item]);
    }
    if (room < 0) room = fitStills(seen.sort(([a], [b]) => urgency(a) - urgency(b)));
    for (const [medium, still] of [...this.#stills].reverse()) {
      const plan = this.#plans.get(medium)!;
      if (plan.still) continue;
      room -= stillBytes(still, medium.item);
      if (room > 0) plan.still = still;
      else {
        this.#stills.delete(medium);
        this.#dropped++;
      }
    }
    for (const [medium, plan] of this.#plans) {
      if (!plan.visible) continue;
      this.#stills.delete(medium);
      this.#stills.set(medium, plan.still);
    }
  }

  #limitLoaded(): void {
    const wanted = [...this.#plans.values()].filter(({ tier }) => tier !== 'none');
    if (wanted.length <= mostLoaded) return;
    const last = Float64Array.from(wanted, urgency).sort()[mostLoaded - 1]!;
    const isNearer = (plan: ResourcePlan): boolean => urgency(plan) < last;
    // Several may lie as far away as the last.
    let room = mostLoaded - wanted.filter(isNearer).length;
    for (const plan of wanted) if (!isNearer(plan) && (urgency(plan) > last || room-- <= 0)) plan.tier = 'none';
  }

  /** Does a GIF on the board show large enough to run? None does on the card of a folded group. */
  gifCanAnimate(visible: HTMLElement): boolean {
    if (!this.optimizing) return true;
    const id = visible.closest<HTMLElement>('.reference')?.dataset['id'];
    const medium = this.#media.get(id ?? '');
    return !!medium && this.#plans.get(medium)?.tier === 'full';
  }

  /** Only so many videos play at a time on a budgeted board: the one just started first, then the focused one. */
  limitPlayback(started?: Medium): void {
    if (!this.optimizing) return;
    const { focus } = this.#view();
    const rank = (medium: Medium): number => (medium === started ? 0 : medium.item.id === focus ? 1 : 2);
    const playing = [...this.#media.values()].filter(({ player }) => player && !player.paused);
    playing.sort((a, b) => rank(a) - rank(b));
    for (const { player } of playing.slice(this.mode === 'saver' ? 1 : 2)) player!.pause();
  }

  #tell({ scene }: BudgetView): void {
    const counts = { full: 0, preview: 0, none: 0 };
    for (const { holds } of this.#media.values()) counts[holds]++;
    let total = 0;
    for (const { type } of scene.items) if (type !== 'note') total++;
    const { full: loaded, preview: previews } = counts;
    this.#onStats({ optimizing: this.optimizing, loaded, total, previews, dropped: this.#dropped });
  }
}
