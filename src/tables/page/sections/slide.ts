// Sections, records and cards slide to the place that a change gives them, so that the eye can follow.

import { nextFrame } from '../../../page/frames.ts';

const moving = [
  '.project-sidebar [data-section]',
  '.project-section-row[data-section]',
  '.project-record',
  '.project-task-card',
].join();

const easing = 'cubic-bezier(.2, .7, .2, 1)';

/** Runs a change of the table. What has moved when it is drawn slides there, and the section named flashes. */
export function slide<Answer>(change: () => Answer, sectionId = ''): Answer {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return change();
  const before = places();
  const answer = change();
  nextFrame(() => play(before, sectionId));
  return answer;
}

const shownElements = (): HTMLElement[] => [
  ...document.querySelectorAll<HTMLElement>(`.project-table-panel :is(${moving})`),
];

const keyOf = ({ dataset, classList }: HTMLElement): string =>
  dataset['row'] ? `row:${dataset['row']}` : `${classList.contains('side-row')}:${dataset['section']}`;

const places = (): Map<string, DOMRect> =>
  new Map(shownElements().map((element) => [keyOf(element), element.getBoundingClientRect()]));

function play(before: ReadonlyMap<string, DOMRect>, sectionId: string): void {
  const now = shownElements().map((element) => ({ element, to: element.getBoundingClientRect() }));
  for (const { element, to } of now) {
    const from = before.get(keyOf(element));
    const [x, y] = from ? [from.left - to.left, from.top - to.top] : [0, 0];
    if ((x || y) && Math.abs(y) < innerHeight)
      element.animate([{ transform: `translate(${x}px, ${y}px)` }, {}], { duration: 180, easing });
    if (sectionId && element.dataset['section'] === sectionId) flash(element);
  }
}

function flash(element: HTMLElement): void {
  const outline = '2px solid';
  const color = getComputedStyle(element).getPropertyValue('--vq-color-accent');
  element.animate(
    [
      { outline: `${outline} ${color}`, outlineOffset: '-2px' },
      { outline: `${outline} transparent`, outlineOffset: '-2px' },
    ],
    { duration: 350 },
  );
}
