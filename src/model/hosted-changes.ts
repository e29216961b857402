// Lists of changes as the host of a board uses them: it keeps the stills of videos for those who join later,
// and refuses changes that would leave a board nobody can open.

import { type Applied, apply as applyUnchecked, type Change, diff, type Shared } from './changes.ts';
import type { Scene } from './scene.ts';
import { validateScene } from './scene-validation.ts';
import { sharedWithStills } from './shared.ts';

export { type Change, diff, type Shared, sharedWithStills as shared };

export function apply<S extends Shared | Scene>(scene: S, changes: readonly Change[], validate = true): Applied<S> {
  const applied = applyUnchecked(scene, changes);
  if (validate) validateScene(applied);
  return applied;
}
