// Values are held within what a board can be saved with. Whoever works one out passes it through here.

import { clamp } from './clamp.ts';
import { limits } from './scene.ts';

const between = (least: number, most: number) => (value: number) => clamp(value, least, most);

export const within = {
  position: between(-limits.position, limits.position),
  /** Width or height of an item. */
  size: between(0.01, limits.position),
  rotation: between(-limits.position, limits.position),
  /** Width or height of a group whose border was set by hand. */
  frame: between(limits.frame, limits.position),
  fontSize: between(limits.fontSize.min, limits.fontSize.max),
  textBox: between(limits.textBox.min, limits.textBox.max),
  strokeWidth: between(0.001, limits.strokeWidth),
};
