// The application's icons. Their drawings stand in icons.svg, which every page carries once.

import { svgNode } from './svg.ts';

/** A new picture of an icon, sized by the page's styles and drawn in the colour of the text around it. */
export function icon(name: IconName): SVGSVGElement {
  const picture = svgNode('svg', { class: 'vq-icon', 'aria-hidden': 'true' });
  picture.append(svgNode('use', { href: `#icon-${name}` }));
  return picture;
}

/** Makes a button show an icon alone; the label becomes its tooltip and its name for assistive technology. */
export function iconButton<B extends HTMLElement>(
  button: B | null | undefined,
  name: IconName,
  label: string,
): B | undefined {
  if (!button) return undefined;
  button.replaceChildren(icon(name));
  button.title = label;
  button.ariaLabel = label;
  button.classList.add('icon-button');
  return button;
}

/** The same for a button that is drawn several times a second: the icon is made only when it changes. */
export function keepIcon(button: HTMLElement, name: IconName, label: string): void {
  if (button.title !== label) iconButton(button, name, label);
}

/** A test holds this list to the drawings. */
export const iconNames = [
  'adjust alert aligncenter alignleft alignright arrow attach bell box bug builder calendar chat check checkbox',
  'checklist chevron choice clipboard clock clockedit close code columns copy count crop cut daterange datetime',
  'datetimerange diamond download dropbox dropper duration edit ellipse eraser expand external eye eyeoff file film',
  'filter fit folder follow formula frame frameio framenext frameprev gantt gif google grid grip group heart',
  'highlighter home image kanban keyboard layers layout leaf leave left link list lock lookup loop magnet marker',
  'memory mic micoff minus moon more move mute note number numbers orientation palette panel pause pdf pen people',
  'person photos pin play plus popout range record redo refresh reply right rollup rows save screen search select',
  'send settings shape share shrink smile snip sort sortup sound spark sparkle stop sun swap table tag text timeline',
  'top trash triangle undo unlock unpin up upload usage user userPlus useredit video videooff windowTop wizard',
] as const;

export type IconName = Words<(typeof iconNames)[number]>;
type Words<Text extends string> = Text extends `${infer First} ${infer Rest}` ? First | Words<Rest> : Text;
