// The media budget at work: after every change of the view it decides which media are loaded, which show a still and
// which rest, and tells those for which that differs. The rules stand in ../resource-policy.ts. Originals are never
// deleted: what rests only leaves the page's memory.

import type { Camera, Item, Scene } from '../../model/scene.ts';
import { withSceneIndex } from '../../model/scene-index.ts';
import { type MediaMode, type MediaTier, type ResourcePlan, resourcePlan, saverEnabled } from '../resource-policy.ts';
import type { GifPlayback } from './gif-playback.ts';

/** One item's medium. The page that shows it keeps these for the budget. */
export type Medium = {
  readonly item: Item;
  /** What it keeps in memory: the original, a still, or nothing. */
  readonly holds: MediaTier;
  /** Brings it in line; `detail` is how large it is seen, in device pixels. Called again while both stay the same. */
  show(tier: MediaTier, detail: number, plan: ResourcePlan): void;
  /** Lets go of its still. */
  rest(): void;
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
const mostPreviews = 64;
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
  /** Media that hold a still; those that were last in view stand last. */
  readonly #stills = new Set<Medium>();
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
    if (this.initialLoad(medium.item)) this.#show(medium, this.plan(medium.item));
    this.schedule();
    return () => {
      this.#stills.delete(medium);
      this.#plans.delete(medium);
      this.#away.delete(medium);
      if (this.#media.get(id) === medium) this.#media.delete(id);
    };
  }

  plan(item: Item, view = this.#view()): ResourcePlan {
    const { scene, camera, width, height, selected, focus } = view;
    const priority = item.id === focus || (selected.size === 1 && selected.has(item.id));
    const board = { mode: this.mode, scene, camera, width, height, priority, active: this.active, hidden: false };
    const plan = resourcePlan(item, board);
    // Asked last: only for what lies in view does it matter, and it is the costly question.
    if (!plan.visible || !view.hidden(item)) return plan;
    board.hidden = true;
    return resourcePlan(item, board);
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
    for (const medium of this.#media.values()) this.#plans.set(medium, this.plan(medium.item, view));
    if (this.optimizing) this.#limitLoaded();
    const wanted: [Medium, ResourcePlan][] = [];
    for (const [medium, plan] of this.#plans)
      if (this.optimizing && plan.tier !== 'none') wanted.push([medium, plan]);
      else if (plan.visible || medium.holds !== 'none' || !this.#away.has(medium)) this.#show(medium, plan);
    // In this order they load.
    wanted.sort(([, a], [, b]) => urgency(a) - urgency(b));
    for (const each of wanted) this.#show(...each);
    this.#gifs.refresh();
    this.#limitStills();
  }

  #show(medium: Medium, plan: ResourcePlan): void {
    const isAway = plan.tier === 'none' && !plan.visible;
    medium.show(plan.tier, isAway ? 0 : plan.pixels * devicePixelRatio, plan);
    if (isAway) this.#away.add(medium);
    else this.#away.delete(medium);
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

  #limitStills(): void {
    for (const [medium, { tier }] of this.#plans) {
      const isKept = medium.holds === 'preview';
      if (isKept && tier === 'none' && this.#stills.has(medium)) continue;
      this.#stills.delete(medium);
      if (isKept) this.#stills.add(medium);
    }
    for (const medium of this.#stills) {
      if (this.#stills.size <= mostPreviews) return;
      const plan = this.#plans.get(medium);
      if (plan?.tier !== 'none') continue;
      medium.rest();
      this.#stills.delete(medium);
      this.#dropped++;
      this.#show(medium, plan);
    }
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
    let loaded = 0;
    for (const { holds } of this.#media.values()) if (holds === 'full') loaded++;
    let total = 0;
    for (const { type } of scene.items) if (type !== 'note') total++;
    this.#onStats({ optimizing: this.optimizing, loaded, total, previews: this.#stills.size, dropped: this.#dropped });
  }
}
