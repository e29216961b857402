// The board's media budget. Each kind of item that has a large medium hands it over here, and is then told how much of
// it to keep loaded.

import { type MediaStats, ResourceManager } from '../../../media/page/resource-manager.ts';
import { announcement } from '../../../page/announcement.ts';
import { camera, viewport } from '../board/camera.ts';
import { scene } from '../board/scene.ts';
import { selected } from '../board/selection.ts';
import { assetFocus, isHidden, reviewId } from '../board/shown.ts';

/** Told after each pass over the media. */
export const mediaCounted = announcement<MediaStats>();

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
  (stats) => mediaCounted.tell(stats),
);
