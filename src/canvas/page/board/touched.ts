// Records that a gesture has written in place and not yet committed. Views redraw these alone.

import type { Annotation, Group, Item } from '../../../model/scene.ts';
import { announcement } from '../../../page/announcement.ts';

export type Touched = {
  readonly items?: readonly Item[];
  readonly drawings?: readonly Annotation[];
  readonly groups?: readonly Group[];
};

export const touched = announcement<Touched>();
