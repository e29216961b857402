// Values held within what a board can be saved with. Whoever works one out passes it through here.

import { limits } from './scene.ts';

const held = (least: number, most: number) => (value: number) => Math.min(most, Math.max(least, value));

export const within = {
  position: held(-limits.position, limits.position),
  /** Width or height of an item. */
  size: held(0.01, limits.position),
  rotation: held(-limits.position, limits.position),
  /** Width or height of a group whose border was set by hand. */
  frame: held(limits.frame, limits.position),
  fontSize: held(limits.fontSize.min, limits.fontSize.max),
  textBox: held(limits.textBox.min, limits.textBox.max),
  strokeWidth: held(0.001, limits.strokeWidth),
};
