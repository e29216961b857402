// The four ways to look at the sample tasks.

import { make } from '../../../page/elements.ts';
import type { Preview } from './preview.ts';
import {
  barOf,
  daysOf,
  editTask,
  isBusy,
  people,
  sampleMonth,
  sampleToday,
  statuses,
  type Task,
  visibleTasks,
  type Workspace,
  weeksOf,
} from './sample.ts';

/**
 * Makes the formatter once and returns a function that uses it for each day.
 */
const textOf = (options: Intl.DateTimeFormatOptions): ((day: string) => string) => {
  const format = new Intl.DateTimeFormat('en', options);
  // A time without a zone is read as local, as the formatter writes it. The bare date would mean
  // midnight UTC, which is still the day before in places west of it.
  return (day) => format.format(new Date(`${day}T12:00`));
};
const shortDate = textOf({ month: 'short', day: 'numeric' });
const longMonth = textOf({ month: 'long', year: 'numeric' });
export const monthName = (month: string): string => longMonth(`${month}-01`);

/**
 * With a label, the button gets it as both tooltip and accessible name, which a mere sign such as
 * + needs. Otherwise its text serves as the name.
 */
export function button(text: string, press: () => unknown, label = ''): HTMLButtonElement {
  const element = make('button', { type: 'button', onclick: press }, text);
  if (label) element.title = element.ariaLabel = label;
  return element;
}

export function avatar(name: string): HTMLElement {
  const person = people.find((one) => one.name === name);
  const element = make('span', { className: 'avatar', title: name }, person?.initials ?? '');
  element.dataset['color'] = person?.color;
  return element;
}

/**
 * Turns a status into the form that the data attribute carries, so "In progress" becomes
 * in-progress.
 */
const styleOf = (status: string): string => status.toLowerCase().replaceAll(' ', '-');

/**
 * Returns the element it was given, so it can be used inside other calls. Asking for no more than
 * a status lets lanes and legend entries use it as tasks do.
 */
function mark(element: HTMLElement, { status }: Pick<Task, 'status'>): HTMLElement {
  element.dataset['status'] = styleOf(status);
  return element;
}

/**
 * One function for each view name. Each builds its element from scratch out of the workspace, and
 * draw puts it in place of the last one, so nothing worth keeping may live in these elements
 * alone.
 */
export const drawViews: Readonly<Record<Workspace['view'], (preview: Preview) => HTMLElement>> = {
  table,
  board,
  calendar,
  timeline,
};

const arrows = { High: '↗', Normal: '-', Low: '↓' };

function table(preview: Preview): HTMLElement {
  const tasks = visibleTasks(preview.space);
  const head = ['#', 'Task', 'Status', 'Owner', 'Due date', 'Priority', 'References'];
  const rows = tasks.map((task, at) => {
    const due = make('td', { className: task.due === sampleToday ? 'today' : '' }, shortDate(task.due));
    const row = make(
      'tr',
      { tabIndex: 0, onclick: () => preview.open(task) },
      make('td', {}, String(at + 1).padStart(2, '0')),
      make('td', {}, task.status === 'Approved' ? '✓ ' : '', make('b', {}, task.title), make('small', {}, task.type)),
      make('td', {}, mark(make('span', { className: 'pill' }, task.status), task)),
      make('td', {}, avatar(task.owner), task.owner),
      due,
      make('td', {}, `${arrows[task.priority]} ${task.priority}`),
      make('td', {}, task.assets ? String(task.assets) : '-'),
    );
    // A table row isn't pressed by Enter as a button is, so it is handled here; tabIndex makes the
    // row reachable.
    row.addEventListener('keydown', ({ key }) => key === 'Enter' && preview.open(task));
    return row;
  });
  return make(
    'div',
    {},
    make(
      'table',
      {},
      make('thead', {}, make('tr', {}, ...head.map((name) => make('th', {}, name)))),
      make('tbody', {}, ...rows),
    ),
    tasks.length
      ? ''
      : make(
          'p',
          { className: 'none' },
          make('b', {}, 'A little too quiet here.'),
          'Try another search or clear a filter.',
        ),
    button('+ Add a task', () => preview.add()),
  );
}

/**
 * While something is dragged over a place, its types can be read but not its data. A type of its
 * own lets the drop places tell these tasks from other things.
 */
const dragType = 'application/x-project-preview-task';

function draggable(element: HTMLElement, { id }: Task): HTMLElement {
  element.draggable = true;
  element.addEventListener('dragstart', ({ dataTransfer }) => {
    // Only the id travels; the place it is dropped on finds the task in the workspace.
    dataTransfer!.setData(dragType, id);
    dataTransfer!.effectAllowed = 'move';
  });
  return element;
}

/**
 * Makes an element accept dragged tasks. The drop function changes the task and returns the
 * message to show; drawing and saying it are done here for lanes and days alike.
 */
function dropPlace(element: HTMLElement, preview: Preview, drop: (task: Task) => string): HTMLElement {
  const hover = (isOver: boolean): void => void element.classList.toggle('over', isOver);
  element.addEventListener('dragover', (event) => {
    if (!event.dataTransfer?.types.includes(dragType)) return;
    // A browser refuses drops unless dragover is prevented, and then no drop event would come.
    event.preventDefault();
    event.dataTransfer.dropEffect = 'move';
    hover(true);
  });
  element.addEventListener('dragleave', () => hover(false));
  element.addEventListener('drop', (event) => {
    // A drop isn't followed by dragleave, so the highlight is taken off here.
    hover(false);
    const id = event.dataTransfer?.getData(dragType);
    const task = preview.space.tasks.find((one) => one.id === id);
    // Anything that carries no known id is left alone.
    if (!task) return;
    event.preventDefault();
    const said = drop(task);
    // The change comes before the draw, which shows and stores it. The draw also replaces this
    // very element, so nothing after it should rely on the element being on the page.
    preview.draw();
    preview.say(said);
  });
  return element;
}

function board(preview: Preview): HTMLElement {
  const tasks = visibleTasks(preview.space);
  return make(
    'div',
    { className: 'lanes' },
    ...statuses.map((status) => {
      // The filters apply before the lanes are filled, so the number in a lane's heading counts
      // the visible tasks.
      const own = tasks.filter((task) => task.status === status);
      const add = (): void => preview.add(status);
      const lane = make(
        'section',
        {},
        make('h3', {}, status, make('small', {}, String(own.length)), button('+', add, `Add task to ${status}`)),
        ...own.map((task) => card(preview, task)),
        button('+ Add task', add),
      );
      // The lane's status is both its mark and what a dropped task receives.
      return dropPlace(mark(lane, { status }), preview, (task) => {
        editTask(task, 'status', status);
        return `Moved to ${status}`;
      });
    }),
  );
}

function card(preview: Preview, task: Task): HTMLElement {
  const { type, title, assets, due, owner, checklist, done } = task;
  const element = make('button', { type: 'button', className: 'card', onclick: () => preview.open(task) });
  element.append(make('small', {}, type), make('b', {}, title));
  // Two plain tiles stand for two references and the third counts the rest, so 4 references show
  // +2. Fewer than 4 get no tiles.
  if (assets >= 4)
    element.append(make('span', { className: 'tiles' }, make('i'), make('i'), make('i', {}, `+${assets - 2}`)));
  element.append(
    make(
      'span',
      { className: 'facts' },
      due === sampleToday ? 'Today' : shortDate(due),
      assets ? ` · ${assets} references` : '',
      avatar(owner),
    ),
  );
  // Without steps there is no bar, which also avoids dividing by zero. One of three steps gives
  // 33.
  if (checklist.length) {
    const share = Math.round((done / checklist.length) * 100);
    element.append(make('progress', { value: share, max: 100, title: `${share}%` }));
  }
  return draggable(element, task);
}

function calendar(preview: Preview): HTMLElement {
  const { space } = preview;
  const tasks = visibleTasks(space);
  // The grid holds whole weeks, so it may begin and end with days of the neighbouring months. A
  // task appears once, on its due day, however long it runs.
  const days = weeksOf(space.month).map((day) => {
    const name = shortDate(day);
    const cell = make(
      'div',
      { className: 'day' },
      make('span', {}, String(Number(day.slice(8)))),
      button('+', () => preview.add(undefined, day), `Add task on ${name}`),
      ...tasks
        .filter(({ due }) => due === day)
        .map((task) => {
          const entry = make('button', { type: 'button', onclick: () => preview.open(task) }, make('i'), task.title);
          entry.append(avatar(task.owner));
          return draggable(mark(entry, task), task);
        }),
      ...(isBusy(space, day) ? [make('small', {}, '◷ Sample busy block · 10:00')] : []),
    );
    // For 2026-10, the cell of 2026-09-28 doesn't begin with the month and is marked as outside
    // it.
    cell.classList.toggle('outside', !day.startsWith(space.month));
    cell.classList.toggle('today', day === sampleToday);
    return dropPlace(cell, preview, (task) => {
      // A drop sets the due date, and the start follows only if it would be later. Rough cut, 14
      // to 21 October, runs from 14 to 27 when dropped on the 27th, but becomes the 10th alone
      // when dropped there.
      editTask(task, 'due', day);
      return `Rescheduled to ${name}`;
    });
  });
  // Monday comes first, as in weeksOf; the headings fill the first row of the same grid, so the
  // two must agree.
  const heads = ['MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT', 'SUN'].map((name) => make('b', {}, name));
  const legend = statuses.map((status) => mark(make('span', {}, make('i'), status), { status }));
  const shown = space.providers.length ? '◷ Sample availability shown' : 'Dates shown are sample project dates';
  return make(
    'div',
    {},
    make('div', { className: 'days' }, ...heads, ...days),
    make('p', { className: 'legend' }, ...legend, shown),
  );
}

/**
 * Lays out one grid: the first row holds the days, the first column the task names. Day 1 is
 * therefore in column 2, and the first task, at index 0, in row 2.
 */
function timeline(preview: Preview): HTMLElement {
  const { month } = preview.space;
  const days = daysOf(month);
  const grid = make('div', { className: 'time' }, make('b', {}, 'THE WORK'));
  grid.style.setProperty('--days', String(days.length));
  for (const day of days) {
    const head = make('span', {}, String(Number(day.slice(8))));
    // A bare date is read as UTC, so the weekday is asked in UTC as well; 0 is Sunday and 6
    // Saturday.
    head.classList.toggle('weekend', [0, 6].includes(new Date(day).getUTCDay()));
    head.style.gridArea = `1 / ${Number(day.slice(8)) + 1}`;
    grid.append(head);
  }
  const tasks = visibleTasks(preview.space);
  tasks.forEach((task, at) => {
    const open = (): void => preview.open(task);
    const label = make('button', { type: 'button', onclick: open }, avatar(task.owner), task.title);
    label.style.gridRow = String(at + 2);
    grid.append(label);
    const span = barOf(task, month);
    // A task outside the month keeps its name in the list but gets no bar.
    if (!span) return;
    const bar = mark(make('button', { type: 'button', className: 'bar', title: task.title, onclick: open }), task);
    bar.textContent = task.type;
    bar.style.gridArea = `${at + 2} / ${span.from + 1} / auto / ${span.to + 2}`;
    grid.append(bar);
  });
  if (month === sampleMonth) {
    const line = make('span', { className: 'now' }, 'TODAY');
    line.style.gridArea = `1 / ${Number(sampleToday.slice(8)) + 1} / ${tasks.length + 2} / auto`;
    grid.append(line);
  }
  const foot = 'A little perspective on the month ahead. Click a bar to open its task.';
  return make('div', {}, grid, make('p', { className: 'legend' }, foot));
}
