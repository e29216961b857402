// The board's media budget. Each kind of item that has a large medium hands it over here, and is then told how much of
// it to keep loaded.

import { GifPlayback, type GifState } from '../../../media/page/gif-playback.ts';
import { type MediaStats, ResourceManager } from '../../../media/page/resource-manager.ts';
import { announcement } from '../../../page/announcement.ts';
import { camera, viewport } from '../board/camera.ts';
import { scene } from '../board/scene.ts';
import { selected } from '../board/selection.ts';
import { assetFocus, isHidden, reviewId } from '../board/shown.ts';

/** Told after each pass over the media. */
export const mediaCounted = announcement<MediaStats>();

export const gifsCounted = announcement<GifState>();

export const gifs = new GifPlayback((state) => gifsCounted.tell(state));

export const budget = new ResourceManager(
  () => ({
    scene,
    camera: camera(),
    width: viewport.w,
    height: viewport.h,
    selected,
    focus: reviewId ?? assetFocus?.id,
    hidden: (item) => isHidden(item) || (!!assetFocus && assetFocus.id !== item.id),
  }),
  gifs,
  (stats) => mediaCounted.tell(stats),
);

gifs.shouldAnimate = (_, visible) => budget.gifCanAnimate(visible);
