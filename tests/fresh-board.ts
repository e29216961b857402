// What a board's page shows after all that was done must be what it would show if the same board had just been opened.
//
//   const expectAsFresh = await besideFresh(board);
//   await board.drag('a', 40, 0);
//   await expectAsFresh();

import { expect } from 'vitest';
import { type BoardPage, openUncheckedBoard } from './board.ts';

declare const boardScene: typeof import('../src/canvas/page/board/scene.ts');
declare const boardCamera: typeof import('../src/canvas/page/board/camera.ts');
declare const selection: typeof import('../src/canvas/page/board/selection.ts');
declare const shown: typeof import('../src/canvas/page/board/shown.ts');
declare const tool: typeof import('../src/canvas/page/board/tool.ts');
declare const folding: typeof import('../src/canvas/page/panels/folding.ts');

/** To be opened with the board that is compared. */
export const standingModules = {
  selection: '../src/canvas/page/board/selection.ts',
  shown: '../src/canvas/page/board/shown.ts',
  tool: '../src/canvas/page/board/tool.ts',
  folding: '../src/canvas/page/panels/folding.ts',
};

export async function besideFresh(board: BoardPage): Promise<() => Promise<void>> {
  const fresh = await openUncheckedBoard(standingModules);
  return async () => {
    await board.frame();
    // An editor stands in the place of its text, and a review shows one item alone.
    if (await board.page.evaluate(isBusy)) return;
    await fresh.page.evaluate(stand, await board.page.evaluate(standing));
    await fresh.frame();
    // The rows of a checklist come once it has been seen, and are measured after that.
    await fresh.frame();
    const expected = await fresh.page.evaluate(seen);
    expect((await board.page.evaluate(seen)).map((line, at) => rounded(line, expected[at]))).toEqual(expected);
  };
}

/** Elements on their way lie in their place to the pixel, and those at rest beside it by a half. */
function rounded(line: Line, expected: Line | undefined): Line {
  const place = expected?.place ?? [];
  return line.place.every((each, at) => Math.abs(each - place[at]!) < 2) ? { ...line, place } : line;
}

const isBusy = (): boolean =>
  !!shown.reviewId || !!document.activeElement?.matches('input, textarea, [contenteditable=true]');

/** The board, and what this window alone knows of it. */
function standing() {
  const { selected, groupSelection, selectedAnnotations, selectedAnnotation } = selection;
  const { soloLayer, soloGroup, assetFocus } = shown;
  return {
    scene: boardScene.scene,
    selected: [...selected],
    groups: [...groupSelection],
    drawings: [...selectedAnnotations],
    drawing: selectedAnnotation,
    solo: { layer: soloLayer, group: soloGroup },
    assetFocus,
    tool: tool.tool,
    hasPalette: !document.getElementById('layers-panel')!.hidden,
    folded: [...folding.folded],
  };
}

function stand(now: ReturnType<typeof standing>): void {
  boardScene.replaceScene(now.scene, 'Board');
  boardCamera.applyCamera();
  selection.setSelection(now.selected, now.groups, now.drawings, now.drawing);
  shown.setSolo(now.solo);
  shown.setAssetFocus(now.assetFocus);
  tool.setTool(now.tool);
  for (const id of folding.folded) folding.setFolded(id, now.folded.includes(id));
  for (const id of now.folded) folding.setFolded(id, true);
  if (document.getElementById('layers-panel')!.hidden === now.hasPalette)
    document.getElementById('layers-toggle')!.click();
}

type Line = { element: string; place: number[] };

/** What is in view of the world and of the layers palette, an element to a line, from the lowest to the topmost. */
function seen(): Line[] {
  const lines: Line[] = [];
  const write = (element: string, place: number[] = []) => lines.push({ element, place });
  // Left behind by editors, or another way to the same place.
  const ignored = new Set(['style', 'class', 'role', 'contenteditable', 'aria-multiline']);
  const ways = new Set(['d', 'transform', 'x', 'y', 'points']);
  /** Set in passing. */
  const passing = new Set(['will-change', 'cursor']);
  const placing = new Set(['left', 'top', 'translate', 'z-index']);
  /** What isn't seen, and players with what is drawn on them: they load when they like. */
  const unseen = '.group:not(.collapsed) > .group-tiles, [data-type=video] > *';
  // From afar no text is measured.
  const unmeasured = document.querySelector('#world.far') ? ['rests', 'scrolls'] : ['rests'];
  const level = (element: HTMLElement): number => Number(element.style.zIndex);
  const order: Record<string, (a: HTMLElement, b: HTMLElement) => number> = {
    items: (a, b) => level(a) - level(b),
    groups: (a, b) => (a.dataset['group']! < b.dataset['group']! ? -1 : 1),
  };

  /** Where an element would lie that was taken out of the page, because it isn't in view. */
  const boxAway = ({ style }: HTMLElement): DOMRect => {
    const [x = 0, y = 0] = style.translate.split(' ').map((each) => Number.parseFloat(each) || 0);
    const { z, ...camera } = boardCamera.camera();
    const at = (start: string, more: number): number => (Number.parseFloat(start) + more) * z;
    const [left, top] = [at(style.left, x) + camera.x, at(style.top, y) + camera.y];
    return new DOMRect(left, top, at(style.width, 0), at(style.height, 0));
  };

  const isAway = (element: HTMLElement): boolean =>
    element.matches('.reference, .group') && (!!element.hidden || element.style.display === 'none');

  const add = (element: HTMLElement, indent: string): void => {
    const { id, style, hidden, dataset, childNodes } = element;
    const box = isAway(element) ? boxAway(element) : element.getBoundingClientRect();
    const isFar = box.right < 0 || box.bottom < 0 || box.x > innerWidth || box.y > innerHeight;
    if (element.matches(unseen) || (isFar && element.matches('.reference, .group, .stroke'))) return;
    if (hidden) {
      if (dataset['id']) write(`${indent}hidden ${dataset['id']}`);
      return;
    }
    // Texts may be scrolled.
    const isDrawing = element instanceof SVGElement && !!element.closest('.stroke');
    const isPlaced = isDrawing || element.matches('.reference, .group');
    const attributes = [...element.attributes]
      .filter(({ name }) => !ignored.has(name) && !(isDrawing && ways.has(name)))
      .map(({ name, value }) => `${name}=${value}`);
    const looks = [...style]
      .filter((name) => !passing.has(name) && !(isPlaced && placing.has(name)))
      .map((name) => `${name}:${style.getPropertyValue(name)}`);
    const classes = [...element.classList].filter((name) => !unmeasured.includes(name)).map((name) => `.${name}`);
    // It may hold drawings that aren't in view.
    if (!element.matches('.item-annotations'))
      write(
        [indent + element.tagName, ...classes.sort(), ...attributes.sort(), ...looks.sort()].join(' '),
        isPlaced ? [box.x, box.y, box.width, box.height] : [],
      );
    const children = [...childNodes];
    if (order[id]) children.sort(order[id] as unknown as (a: ChildNode, b: ChildNode) => number);
    for (const child of children)
      if (child instanceof Element) add(child as HTMLElement, `${indent}  `);
      else if (child instanceof Text && child.data.trim()) write(`${indent}  "${child.data}"`);
  };
  for (const id of ['world', 'layers-panel']) add(document.getElementById(id)!, '');
  return lines;
}
