// A workspace to play with, full of sample tasks: four ways to look at them, and the details of one. Everything stays in
// this dialog.

import { make } from '../../../page/elements.ts';
import { selectOf } from '../../../page/inputs.ts';
import { laterStyle } from '../../../page/later.ts';
import { keep, kept } from '../../../page/storage.ts';
import { calendarConnections, taskDetails } from './details.ts';
import {
  addTask,
  newWorkspace,
  people,
  projects,
  readWorkspace,
  sampleMonth,
  shiftMonth,
  statuses,
  type Task,
  tasksOf,
  views,
  visibleTasks,
  type Workspace,
} from './sample.ts';
import { avatar, button, drawViews, monthName } from './views.ts';

/**
 * The whole workspace is stored under this key as JSON: read once when the dialog is built,
 * written at the end of each draw.
 */
const key = 'pelliton-projects-preview-v1';

/** What the views and the details may do. */
export type Preview = {
  /**
   * A reset puts another object here, so handlers that outlive a draw must read it through the
   * preview and not hold on to it.
   */
  space: Workspace;
  /**
   * Shows the workspace as it is now and stores it. Code that changes a task or the workspace has
   * to call this afterwards.
   */
  draw(): void;
  /**
   * Shows a task in the side panel, or hides the panel for undefined. It neither redraws the views
   * nor stores anything.
   */
  open(task: Task | undefined): void;
  add(status?: Task['status'], day?: string): void;
  say(text: string): void;
};

/**
 * Holds the promise, not the dialog, so that calls made while the style is loading share it and
 * one dialog is built.
 */
let dialog: Promise<{ show(): void }> | undefined;

export async function openProjectsPreview(): Promise<void> {
  dialog ??= laterStyle('projects-preview').then(buildDialog, () => {
    // Forgetting the failed load lets the next call try again; otherwise it would get the same
    // rejection.
    dialog = undefined;
    throw new Error('Could not open Projects preview.');
  });
  (await dialog).show();
}

const viewNames = { table: 'Table', board: 'Board', calendar: 'Calendar', timeline: 'Timeline' };

/**
 * Builds the frame once and returns a way to show it. The frame, the filters and the side panel
 * stay; draw refills the containers that depend on the workspace. Nothing is drawn until show is
 * called.
 */
function buildDialog(): { show(): void } {
  let opener: Element | null = null;
  let timer = 0;
  const element = make('dialog', { className: 'projects-preview', ariaLabel: 'Projects design preview' });
  // The names take the divs in order, so another name here needs a greater length as well.
  const [list, crumbs, heading, tabs, tools, content, summary] = Array.from({ length: 7 }, () => make('div'));
  const details = make('aside', { hidden: true });
  const note = make('output', { hidden: true });

  const preview: Preview = {
    space: readWorkspace(kept(key)),
    draw,
    open(task) {
      details.hidden = !task;
      if (task) details.replaceChildren(...taskDetails(preview, task));
    },
    // addTask clears the filters in the workspace, but draw doesn't write to the search box, so
    // that is emptied here. The task is opened after the draw, and the first input in its details
    // is the name, selected for typing over.
    add(status, day) {
      const task = addTask(preview.space, crypto.randomUUID(), status, day);
      search.value = '';
      draw();
      preview.open(task);
      details.querySelector('input')?.select();
    },
    say(text) {
      note.textContent = text;
      note.hidden = false;
      // Without this, the timer of an earlier message would hide a newer one before its three
      // seconds are over.
      clearTimeout(timer);
      timer = window.setTimeout(() => (note.hidden = true), 3000);
    },
  };
  // Merges some fields into the workspace and draws, which also stores them.
  const change = (next: Partial<Workspace>): void => {
    Object.assign(preview.space, next);
    draw();
  };

  const search = make('input', { type: 'search', placeholder: 'Find a task…', maxLength: 100 });
  search.ariaLabel = search.placeholder;
  // The box lies outside what draw replaces, so typing keeps its focus and caret although each
  // input event redraws the views.
  search.addEventListener('input', () => change({ search: search.value }));
  const owner = selectOf([['', 'Everyone'], ...people.map(({ name }) => [name, name] as const)]);
  owner.ariaLabel = 'Person';
  owner.addEventListener('change', () => change({ owner: owner.value }));
  const status = selectOf([['', 'All statuses'], ...statuses.map((name) => [name, name] as const)]);
  status.ariaLabel = 'Status';
  status.addEventListener('change', () => change({ status: status.value }));
  const dates = make('div', { className: 'dates' });
  tools!.append(search, owner, status, dates);

  // Another project starts without filters, and the details of a task from the previous one are
  // closed.
  const choose = (project: string): void => {
    search.value = '';
    preview.open(undefined);
    change({ project, search: '', owner: '', status: '' });
  };
  // Uses the same side panel as a task's details, so each replaces the other, and Escape closes
  // either.
  const connect = (): void => {
    details.hidden = false;
    details.replaceChildren(...calendarConnections(preview));
  };
  // The details are closed because they may hold a task of the old workspace, where edits would no
  // longer show. The draw then stores the fresh workspace over the old one.
  const reset = (): void => {
    preview.space = newWorkspace();
    search.value = '';
    preview.open(undefined);
    draw();
    preview.say('A fresh sample workspace.');
  };

  element.append(
    make(
      'nav',
      {},
      make('strong', {}, 'Quillfen'),
      make('p', {}, make('b', {}, 'Design playground'), make('br'), 'Sample work. Your boards stay yours.'),
      button('← Back to canvas', () => element.close()),
      button('Projects', () => preview.open(undefined)),
      list!,
      button('Calendar connections', connect),
      button('Reset sample workspace', reset),
      make('p', { className: 'profile' }, avatar(people[0].name), people[0].name),
    ),
    make(
      'main',
      {},
      make(
        'header',
        {},
        crumbs!,
        make('span', { className: 'pill' }, 'INTERACTIVE PREVIEW'),
        button('×', () => element.close(), 'Close Projects'),
      ),
      heading!,
      tabs!,
      tools!,
      content!,
      make('footer', {}, summary!, 'Try editing a task or moving a card · saved on this device'),
    ),
    details,
    note,
  );
  tabs!.role = 'tablist';
  content!.className = 'content';

  function draw(): void {
    const { space } = preview;
    const project = projects.find(({ id }) => id === space.project) ?? projects[0];
    list!.replaceChildren(
      ...projects.map(({ id, name, color }) => {
        const row = button(name, () => choose(id));
        row.dataset['color'] = color;
        row.ariaCurrent = String(id === project.id);
        return row;
      }),
    );
    crumbs!.textContent = `Workspace / Projects / ${project.name}`;
    heading!.replaceChildren(
      make('div', {}, make('h2', {}, project.name), make('p', {}, project.about)),
      make('span', { className: 'people' }, ...people.map(({ name }) => avatar(name)), `${people.length} people`),
      button('+ New task', () => preview.add()),
    );
    // This is asked before the tabs are replaced: removing the focused tab loses the focus, and
    // afterwards it couldn't be told that a tab had it.
    const hadTab = tabs!.contains(document.activeElement);
    tabs!.replaceChildren(
      ...views.map((view) => {
        const tab = button(viewNames[view], () => change({ view }));
        tab.role = 'tab';
        tab.ariaSelected = String(view === space.view);
        return tab;
      }),
      button('◷ Connect calendar ↗', connect),
    );
    if (hadTab) selectedTab()?.focus();
    // A new task, a reset or another project changes these filters without the selects being
    // touched, so they follow the workspace here.
    owner.value = space.owner;
    status.value = space.status;
    dates.replaceChildren(...dateTools());
    content!.replaceChildren(drawViews[space.view](preview));
    // The approved count ignores the filters and the first number doesn't. In the untouched launch
    // project, a search for "cut" gives "1 tasks · 4 of 12 approved".
    const all = tasksOf(space);
    const approved = all.filter((task) => task.status === 'Approved').length;
    summary!.textContent = `${visibleTasks(space).length} tasks · ${approved} of ${all.length} approved`;
    keep(key, JSON.stringify(space));
  }

  // What stands beside the filters: a line of text for the table and the board, and month buttons
  // for the two views that show a month. The month is read anew at each draw, so the arrows step
  // from the one on show.
  function dateTools(): (Node | string)[] {
    const { view, month } = preview.space;
    if (view === 'table') return ['A clear view of the moving pieces'];
    if (view === 'board') return ['A little momentum, one step at a time'];
    return [
      make('b', {}, monthName(month)),
      button('‹', () => change({ month: shiftMonth(month, -1) }), 'Previous month'),
      button('Today', () => change({ month: sampleMonth })),
      button('›', () => change({ month: shiftMonth(month, 1) }), 'Next month'),
    ];
  }

  const selectedTab = (): HTMLElement | null => tabs!.querySelector('[aria-selected=true]');

  // None of the board's keys are pressed here.
  element.addEventListener('keydown', (event) => event.stopPropagation());
  // Escape raises cancel before the dialog closes. While the side panel is open the closing is
  // prevented and the panel hidden instead, so it takes a second Escape to leave.
  element.addEventListener('cancel', (event) => {
    if (details.hidden) return;
    event.preventDefault();
    preview.open(undefined);
  });
  // This runs however the dialog was closed, by a button or by Escape, and gives the focus back to
  // where it was on opening.
  element.addEventListener('close', () => {
    note.hidden = true;
    if (opener instanceof HTMLElement) opener.focus();
  });
  document.body.append(element);

  return {
    show() {
      // If the dialog is already open, going on would take an element inside it for the opener.
      if (element.open) return;
      // Noted before showModal moves the focus into the dialog.
      opener = document.activeElement;
      draw();
      element.showModal();
      // The tabs are made by draw, so there is one to focus only after it.
      selectedTab()?.focus();
    },
  };
}
