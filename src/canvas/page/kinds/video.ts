// A video on the board: a player without the browser's own controls, with a poster over it until it is played. The
// budget may take its file away; the poster then stays, and once the file is back the video stands where it stood.

import { lacksPicture, noPicture } from '../../../media/page/no-picture.ts';
import { frameStill, postersMayBeAsked, smallerStill, videoThumbnail } from '../../../media/page/posters.ts';
import type { Medium } from '../../../media/page/resource-manager.ts';
import { standsAt } from '../../../media/page/shown-frames.ts';
import { installVideoControls } from '../../../media/page/video-controls.ts';
import { videoLength } from '../../../media/page/video-length.ts';
import { type MediaTier, type ResourcePlan, usualFilm } from '../../../media/resource-policy.ts';
import type { Item } from '../../../model/scene.ts';
import { closePlayer, make } from '../../../page/elements.ts';
import { loadable } from '../../../page/loadable.ts';
import { assets } from '../board/scene.ts';
import { setSelection } from '../board/selection.ts';
import { isHidden, reviewId } from '../board/shown.ts';
import type { Face, Kind } from '../view/items.ts';
import { budget } from './budget.ts';
import { mediaError, showMediaError } from './media-error.ts';
import { followPlayer, type Player, playbackChanged } from './players.ts';
import { hasPoster, keepPoster } from './poster.ts';
import { sayResting } from './resting.ts';
import { configureVideoAudio } from './video-sound.ts';

export const video: Kind = {
  fits: (item) => item.type === 'video',
  madeOf: (item) => item.assetId,
  make: (item, element) => new BoardVideo(item, element),
};

/** A busy computer may fail to make a poster in time, but a file may also have none to give. */
const mostTries = 3;
/** What a player tells while it opens is no doing of the user's, in milliseconds. */
const opening = 300;

class BoardVideo implements Medium, Face {
  readonly item: Item;
  readonly player: Player;
  readonly #element: HTMLElement;
  /** Ends the following of a player that is open and seen. */
  #unfollow: (() => void) | undefined;
  #timer = 0;
  /** The file is there, and how long it is. */
  #isOpen = false;
  #pixels = usualFilm;
  /** The still that its poster was made from, how large that is at most, and how large it may be. */
  #poster = '';
  #posterSize = 0;
  #mostPoster = 0;
  #postersMissed = 0;
  #posterComes = false;
  /** It has shown another frame than its poster: that stands for it while its file is away. */
  #hasMoved = false;
  #lastFrame = '';
  #isFrameSought = false;
  #leaves = false;
  /** As soon as its file is there. */
  #plays = false;

  constructor(item: Item, element: HTMLElement) {
    this.item = item;
    this.#element = element;
    this.player = make('video', { className: 'media', crossOrigin: 'anonymous', preload: 'metadata' });
    this.player.setAttribute('controlslist', 'nofullscreen');
    this.player.loop = item.playback?.loop ?? false;
    // What is drawn at that moment shows before its file is there.
    this.player.currentTime = item.playback?.time ?? 0;
    configureVideoAudio(this.player, item.playback);
    element.prepend(this.player);
    installVideoControls(element, this.player);
    this.#listen();
    budget.join(this);
  }

  get holds(): MediaTier {
    return this.#isLoaded ? 'full' : this.#poster ? 'preview' : 'none';
  }

  get #isLoaded(): boolean {
    return this.player.hasAttribute('src');
  }

  get movingPixels(): number {
    return this.#isLoaded ? this.#pixels : 0;
  }

  /** Nobody has wanted more of it than to see where it stands. */
  get #isIdle(): boolean {
    return !this.#isLoaded && !this.#element.matches(':hover');
  }

  draw(): void {
    if (this.holds !== 'none') this.#showPoster();
  }

  show({ tier, still, optimizing, priority, pixels }: ResourcePlan): void {
    this.#mostPoster = optimizing ? still : Number.POSITIVE_INFINITY;
    if (still) void this.#makePoster();
    // Where many videos are in view, one that only shows a frame needs no player: strangers' films may be huge.
    if (tier === 'full' && !(optimizing && !priority && this.#isIdle)) this.#load();
    // Until there is a poster, the frame that shows stays.
    else if (tier !== 'full' && !this.#posterComes) void this.#putAway();
    if (still && !this.#isLoaded) void this.#findLastFrame();
    this.#showPoster();
    this.#followIfSeen();
    if (this.holds !== 'none') sayResting(this.#element);
    else sayResting(this.#element, this.#posterComes ? 'Loading preview…' : 'Select video to load', still ? pixels : 0);
  }

  end(): void {
    budget.leave(this);
    this.#unload();
  }

  #listen(): void {
    const { player, item } = this;
    const element = this.#element;
    element.addEventListener('pointerenter', () => budget.schedule());
    player.addEventListener('resize', () => {
      this.#pixels = player.videoWidth * player.videoHeight;
      // Before it is drawn: many large ones would fill the memory at once.
      if (this.#pixels > usualFilm) budget.refresh();
    });
    player.addEventListener('loadedmetadata', async () => {
      budget.schedule();
      if (!this.#isLoaded) return;
      // Not 0 if it was sent somewhere before its file was there.
      const { currentTime } = player;
      const length = await videoLength(player);
      const time = currentTime || item.playback?.time || 0;
      // To seek, even to the beginning, takes the poster away.
      if (time > 0) player.currentTime = Math.min(time, length);
      this.#isOpen = true;
      if (lacksPicture(player)) showMediaError(element, noPicture);
      this.#followIfSeen();
    });
    player.addEventListener('seeked', () => (this.#hasMoved = true));
    player.addEventListener('error', () => {
      if (this.#isLoaded && player.isConnected && !isHidden(item)) this.#fail();
    });
    player.addEventListener('play', () => {
      this.#hasMoved = true;
      if (this.#isLoaded) budget.limitPlayback(this);
      else this.#loadToPlay();
    });
    for (const news of ['play', 'pause', 'seeked', 'volumechange'])
      player.addEventListener(news, () => {
        if (this.#element.dataset['mediaReady']) playbackChanged();
      });
  }

  #load(): void {
    this.#leaves = false;
    // After a failure, the user says when to try again.
    if (this.#isLoaded || mediaError(this.#element)) return;
    this.#isOpen = false;
    this.#showPoster();
    const asset = assets.get(this.item.assetId ?? '');
    if (asset) this.player.src = loadable(asset.url);
    else this.#fail();
  }

  /** Play was pressed while the file is away. What is selected gets its file. */
  #loadToPlay(): void {
    this.player.pause();
    this.#plays = true;
    setSelection([this.item.id]);
  }

  /** Takes the file away, but not what is seen: the frame, its time and what belongs to that stay. */
  async #putAway(): Promise<void> {
    const { player } = this;
    if (!this.#isLoaded || this.#leaves) return;
    this.#hold();
    if (this.#hasMoved && player.readyState >= player.HAVE_CURRENT_DATA) {
      this.#leaves = true;
      this.#lastFrame = (await frameStill(player).catch(() => undefined)) ?? '';
      if (!this.#leaves) return;
      this.#leaves = false;
    }
    const time = standsAt(player);
    this.#unload();
    // Where it begins once its file is back, and says that it stands until then.
    player.currentTime = time;
    this.#showPoster();
  }

  #unload(): void {
    this.#leaves = false;
    if (!this.#isLoaded) return;
    this.#hold();
    closePlayer(this.player);
  }

  #fail(): void {
    showMediaError(this.#element, 'Video could not load. ', () => {
      this.player.removeAttribute('src');
      this.#postersMissed = 0;
      this.#load();
      budget.schedule();
    });
  }

  /** A player that can't be seen, in a folded group for instance, waits, and goes on from there. */
  #followIfSeen(): void {
    const { player, item } = this;
    const isSeen = this.#isLoaded && this.#isOpen && !isHidden(item);
    if (isSeen === !!this.#unfollow) return;
    if (!isSeen) {
      this.#hold();
      return;
    }
    const mayPlay = (!reviewId || reviewId === item.id) && !budget.plan(item).optimizing;
    if (this.#plays || (item.playback?.paused === false && mayPlay)) player.play().catch(() => {});
    this.#plays = false;
    this.#unfollow = followPlayer(player, item);
    this.#timer = window.setTimeout(() => (this.#element.dataset['mediaReady'] = 'yes'), opening);
  }

  #hold(): void {
    this.#unfollow?.();
    this.#unfollow = undefined;
    clearTimeout(this.#timer);
    delete this.#element.dataset['mediaReady'];
    this.player.pause();
  }

  #showPoster(): void {
    const { player } = this;
    const size = this.#mostPoster;
    const still = (size && (this.#lastFrame || this.item.thumbnail)) || '';
    if (still === this.#poster && size === this.#posterSize) return;
    this.#poster = still;
    this.#posterSize = size;
    const show = (address: string): void => {
      if (still === this.#poster && size === this.#posterSize) player.poster = loadable(address);
    };
    if (!still) player.removeAttribute('poster');
    else if (size > 800) show(still);
    else void smallerStill(still, size).then(show);
  }

  /** As the board opens, a film stands where it was left, also while its file is away. */
  async #findLastFrame(): Promise<void> {
    const { assetId, playback } = this.item;
    if (!playback?.time || this.#hasMoved || this.#isFrameSought || !postersMayBeAsked()) return;
    this.#isFrameSought = true;
    const frame = await videoThumbnail(assets.get(assetId ?? '')?.url, playback.time);
    if (!frame || this.#hasMoved) return;
    this.#lastFrame = frame;
    this.draw();
  }

  async #makePoster(): Promise<void> {
    const { item } = this;
    if (this.#posterComes || hasPoster(item) || this.#postersMissed === mostTries || !postersMayBeAsked()) return;
    this.#posterComes = true;
    const thumbnail = await videoThumbnail(assets.get(item.assetId ?? '')?.url);
    this.#posterComes = false;
    if (!thumbnail) this.#postersMissed++;
    // The user may have chosen one meanwhile.
    if (thumbnail && !hasPoster(item)) keepPoster(item, thumbnail);
    this.draw();
    budget.schedule();
  }
}
