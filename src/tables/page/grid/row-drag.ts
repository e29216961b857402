// Moving records by their handles: to another place, or into another section. All selected ones go along.

import { isolated } from '../../../model/isolated.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { moveTableRows } from '../../records/row-order.ts';
import { moveToGroup } from '../../views/record-groups.ts';
import { slide } from '../sections/slide.ts';
import { shown } from '../state/records.ts';
import { selectedRows } from '../state/selection.ts';
import { isLocked, mutate, save, table, workspace } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { startMove, type Target } from './moving.ts';

/**
 * Landings and steps set one of these keys at a time. A sectionId of '' is a real destination, the
 * records outside the sections, so it must not be tested for truth.
 */
type Place = { readonly beforeId?: string; readonly afterId?: string; readonly sectionId?: string };
/**
 * A drop acts on group or place and does nothing with neither. The section is carried along for
 * the highlight, the unfolding and the slide.
 */
type Landing = Target & { readonly place?: Place; readonly section?: string; readonly group?: string };

/** Resting so long on a folded section opens it; in milliseconds. */
const patience = 650;

/**
 * Asked at the press and again at the drop, because a lock or an error can arise in between.
 */
const isStill = (): boolean => isLocked() || !!workspace?.status.error;

export function dragRows(grid: HTMLElement): void {
  grid.addEventListener('pointerdown', (event) => {
    const handle = (event.target as Element).closest('.project-row-grab');
    const id = handle?.closest<HTMLElement>('.project-record')?.dataset['row'];
    if (!id || event.button !== 0) return;
    // The press is claimed before the table's state is checked, so a handle that can't be dragged
    // now doesn't pass it on to the grid's other behaviour either.
    event.preventDefault();
    event.stopPropagation();
    if (isStill()) return;
    if (view.sortColumn) toast('Clear sorting to reorder rows. The current sort controls their positions.');
    else drag(event, grid, selectedRows.has(id) ? idsInOrder() : [id]);
  });
  grid.addEventListener('keydown', (event) => {
    const handle = (event.target as Element).closest('.project-row-grab');
    const id = handle?.closest<HTMLElement>('.project-record')?.dataset['row'];
    const by = event.key === 'ArrowUp' ? -1 : event.key === 'ArrowDown' ? 1 : 0;
    if (!id || !event.altKey || !by) return;
    event.preventDefault();
    event.stopPropagation();
    if (isStill()) return;
    if (view.sortColumn) toast('Clear sorting to reorder rows.');
    else void run(step)(id, by);
  });
}

/**
 * Goes through the table rather than the selection, so the records keep their order in the table
 * and ids that are no longer in it drop out.
 */
const idsInOrder = (): string[] => table().rows.flatMap(({ id }) => (selectedRows.has(id) ? [id] : []));

/** Beside the next record of its section. */
async function step(id: string, by: number): Promise<void> {
  const { rows } = table();
  const section = rows.find((row) => row.id === id)?.sectionId || '';
  // A missing sectionId and '' count as the same section. With A and C in one section and B of
  // another between them, a step down from A lands after C.
  const siblings = rows.filter(({ sectionId }) => (sectionId || '') === section);
  // Before the first and after the last this is undefined, and nothing is saved.
  const next = siblings[siblings.findIndex((row) => row.id === id) + by];
  if (next) await save(moveTableRows(table(), [id], by < 0 ? { beforeId: next.id } : { afterId: next.id }));
}

function drag(event: PointerEvent, grid: HTMLElement, ids: readonly string[]): void {
  // Remembered because another table may be selected before the drop; the ids would mean nothing
  // there.
  const { id: tableId } = table();
  let timer = 0;
  let waitsFor = '';
  const wait = (section = ''): void => {
    // Every find calls this, so the clock starts anew only when the folded section changes;
    // otherwise small movements would put off the opening for ever. Open sections and '' give an
    // empty key, which just stops the clock.
    const key = view.collapsed?.includes(section) ? section : '';
    if (key === waitsFor) return;
    waitsFor = key;
    clearTimeout(timer);
    if (key)
      timer = window.setTimeout(() => {
        // Lets the same section be timed again if it is folded once more during this drag.
        waitsFor = '';
        updateView({ collapsed: (view.collapsed ?? []).filter((other) => other !== key) });
      }, patience);
  };
  const mark = (section?: string): void => {
    for (const old of document.querySelectorAll('.table-row-destination'))
      old.classList.remove('table-row-destination');
    if (!section) return;
    for (const line of document.querySelectorAll(`.project-table-panel [data-section="${section}"]`))
      line.classList.add('table-row-destination');
  };
  startMove<Landing>(event, {
    scrolls: grid,
    find({ x, y }) {
      const landing = landingAt(document.elementFromPoint(x, y), y, grid, ids);
      mark(landing.section);
      wait(landing.section);
      return landing;
    },
    drop: run(({ place, section, group }) => {
      if (table().id !== tableId) return undefined;
      // Comes before the check of sorting, since a group changes a value of the records and not
      // their position.
      if (group !== undefined && !isStill()) return mutate((copy) => moveToGroup(copy, ids, view.groupBy!, group));
      if (!place) return undefined;
      if (isStill() || view.sortColumn)
        throw new Error('The table changed while dragging. Check permissions and sorting, then try again.');
      // The section goes to slide together with the save, so the movement is tied to the change
      // that causes it.
      return slide(() => save(moveTableRows(table(), ids, place)), section);
    }),
    ended() {
      // Without this a section could still unfold after the drag has ended.
      clearTimeout(timer);
      mark();
    },
  });
}

function landingAt(under: Element | null, y: number, grid: HTMLElement, ids: readonly string[]): Landing {
  const nowhere = { caption: 'Drag to a row or section' };
  if (!under?.closest('.project-table-panel')) return nowhere;
  const nameOf = (section: string): string => table().sections?.find(({ id }) => id === section)?.name ?? 'Unsectioned';
  const record = under.closest<HTMLElement>('.project-record');
  const id = record?.dataset['row'];
  if (record && id) {
    // A dragged record can't be the anchor for its own move.
    if (ids.includes(id)) return nowhere;
    const section = table().rows.find((row) => row.id === id)?.sectionId || '';
    const { top, bottom } = record.getBoundingClientRect();
    const { left, width } = grid.getBoundingClientRect();
    // With top 100 and bottom 140, a y of 119 means before and 120 means after. The line of height
    // 2 then starts at 99 or 139 and straddles the edge.
    const isBefore = y < (top + bottom) / 2;
    return {
      caption: `Insert ${isBefore ? 'before' : 'after'} this row · ${isolated(nameOf(section))}`,
      line: { left, width, top: (isBefore ? top : bottom) - 1, height: 2 },
      place: isBefore ? { beforeId: id } : { afterId: id },
      section,
    };
  }
  const group = under.closest<HTMLElement>('.project-section-row')?.dataset['groupKey'];
  if (!view.sections && view.groupBy && group !== undefined)
    return { caption: `Move to ${isolated(shown().groups.find(({ key }) => key === group)?.name ?? '')}`, group };
  const { section, sectionFooter } = under.closest<HTMLElement>('[data-section], [data-section-footer]')?.dataset ?? {};
  // Uses ?? because '' names the unsectioned records, while undefined means that there is nothing
  // to drop on.
  const into = section ?? sectionFooter ?? (under.closest('.project-unsectioned, .project-add-row') ? '' : undefined);
  if (into === undefined) return nowhere;
  return { caption: `Move into ${isolated(nameOf(into))}`, place: { sectionId: into }, section: into };
}
