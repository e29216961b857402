// The sample workspace of the projects preview: what is in it, and what editing does to it. It has nothing to do with
// the user's own boards and tables.

export const statuses = ['To do', 'In progress', 'In review', 'Approved'] as const;
export const priorities = ['Low', 'Normal', 'High'] as const;
export const workTypes = ['Planning', 'Design', 'Motion', 'Review', 'Video', 'Milestone', 'Delivery'] as const;
/**
 * Tasks refer to people by name, and readWorkspace refuses a stored workspace with an owner who
 * isn't listed here. Renaming someone therefore discards workspaces with tasks of theirs.
 */
export const people = [
  { name: 'Mara', initials: 'MA', color: 'sage' },
  { name: 'Jon', initials: 'JO', color: 'sand' },
  { name: 'Ines', initials: 'IN', color: 'blue' },
  { name: 'Theo', initials: 'TH', color: 'rose' },
] as const;
export const projects = [
  { id: 'launch', name: 'Autumn launch', about: 'Film, stills and a page for the new chair.', color: 'sage' },
  { id: 'studio', name: 'Studio notes', about: 'What keeps the studio itself going.', color: 'blue' },
] as const;
export const views = ['table', 'board', 'calendar', 'timeline'] as const;
export const calendars = [
  { id: 'google', name: 'Google Calendar' },
  { id: 'apple', name: 'Apple Calendar' },
  { id: 'microsoft', name: 'Microsoft Outlook' },
] as const;
export const sampleMonth = '2026-10';
/**
 * The views mark this day as today instead of asking the clock, so the sample dates keep their
 * relation to it.
 */
export const sampleToday = '2026-10-20';
const busyDays = ['2026-10-20', '2026-10-22', '2026-10-27'];

export type Status = (typeof statuses)[number];
/**
 * Project holds the id of a project, owner a person's name. Dates are texts such as 2026-10-05,
 * which sort as dates do, and editTask keeps start from being later than due.
 */
export type Task = {
  id: string;
  project: string;
  title: string;
  owner: string;
  status: Status;
  priority: (typeof priorities)[number];
  start: string;
  due: string;
  type: (typeof workTypes)[number];
  /** How many references it has. */
  assets: number;
  description: string;
  checklist: string[];
  /** So many steps are done, from the first. */
  done: number;
};
/**
 * All that the preview stores, so it must survive being turned into JSON and back. An empty
 * search, owner or status filters nothing; month is a text such as 2026-10.
 */
export type Workspace = {
  version: 1;
  project: string;
  view: (typeof views)[number];
  month: string;
  search: string;
  owner: string;
  status: string;
  /**
   * Ids of the calendars that are switched on.
   */
  providers: string[];
  tasks: Task[];
};

/**
 * One task in short form. Start and due are days of the sample month, and done counts steps from
 * the first.
 */
type Sample = readonly [
  ...[title: string, owner: string, status: Status, type: Task['type'], priority: Task['priority']],
  ...[start: number, due: number, assets: number, steps: readonly string[], done: number],
];
/**
 * The keys are project ids. The order matters too, as a task's id comes from its place: Rough cut,
 * sixth under launch, becomes launch-6.
 */
const samples: Readonly<Record<string, readonly Sample[]>> = {
  launch: [
    ['Brief and mood', 'Mara', 'Approved', 'Planning', 'Normal', 1, 3, 6, ['Collect references', 'Agree on a tone'], 2],
    ['Set design', 'Ines', 'Approved', 'Design', 'High', 2, 7, 9, ['Floor plan', 'Colours', 'Props'], 3],
    ['Storyboard', 'Jon', 'Approved', 'Design', 'Normal', 5, 9, 12, ['Rough frames', 'Clean frames'], 2],
    ['Shoot day', 'Mara', 'Approved', 'Milestone', 'High', 13, 13, 0, [], 0],
    ['Select stills', 'Theo', 'In review', 'Review', 'Normal', 14, 20, 24, ['First choice', 'Client’s choice'], 1],
    ['Rough cut', 'Jon', 'In progress', 'Video', 'High', 14, 21, 5, ['Assembly', 'Music', 'Length'], 1],
    ['Title animation', 'Ines', 'In progress', 'Motion', 'Normal', 16, 22, 4, ['Type', 'Timing'], 1],
    ['Page layout', 'Theo', 'In progress', 'Design', 'Low', 19, 23, 7, ['Phone', 'Desktop'], 0],
    ['Colour grade', 'Jon', 'To do', 'Video', 'Normal', 22, 26, 2, [], 0],
    ['Sound mix', 'Jon', 'To do', 'Video', 'Normal', 23, 27, 0, [], 0],
    ['Client review', 'Mara', 'To do', 'Review', 'High', 28, 28, 3, ['Send the link', 'Gather comments'], 0],
    ['Deliver the films', 'Mara', 'To do', 'Delivery', 'High', 29, 30, 0, ['Wide', 'Square', 'Tall'], 0],
  ],
  studio: [
    ['Tidy the prop room', 'Theo', 'In progress', 'Planning', 'Low', 12, 20, 1, ['Shelves', 'Labels'], 1],
    ['New showreel', 'Ines', 'To do', 'Motion', 'Normal', 19, 30, 14, ['Choose scenes', 'Edit', 'Publish'], 0],
  ],
};

/**
 * Pads the day to two digits, so 3 gives 2026-10-03; unpadded dates would not compare correctly as
 * text.
 */
const dayOf = (day: number): string => `${sampleMonth}-${String(day).padStart(2, '0')}`;

/**
 * Makes new task objects and copies each list of steps on every call, so editing one workspace
 * changes neither the samples nor another workspace.
 */
export const newWorkspace = (): Workspace => ({
  version: 1,
  project: projects[0].id,
  view: 'calendar',
  month: sampleMonth,
  search: '',
  owner: '',
  status: '',
  providers: [],
  tasks: Object.entries(samples).flatMap(([project, list]) =>
    list.map(([title, owner, status, type, priority, start, due, assets, steps, done], at) => ({
      ...{ id: `${project}-${at + 1}`, project, title, owner, status, type, priority, assets, done },
      ...{ start: dayOf(start), due: dayOf(due), checklist: [...steps] },
      description: steps.length ? `${title}: ${steps.length} steps until it can be shown.` : '',
    })),
  ),
});

/**
 * Looks at the form of the text, four digits, two and two, so a word such as "soon" is refused.
 */
const isDay = (text: unknown): text is string => typeof text === 'string' && /^\d{4}-\d\d-\d\d$/.test(text);
const among = (list: readonly string[], value: unknown): boolean => list.includes(value as string);

/** What was kept, or a fresh workspace where that can't be used. */
export function readWorkspace(text: string | null): Workspace {
  const fresh = newWorkspace();
  try {
    // The cast checks nothing when it runs, hence the tests below. Text that doesn't parse, or a
    // value without a list of tasks, throws and ends in the catch.
    const kept = JSON.parse(text ?? '') as Workspace;
    // Tests the fields that the views search, compare or look up. Fields left out of a stored task
    // are filled in from blank further down.
    const isSound = ({ id, title, status, owner, start, due }: Task): boolean =>
      typeof id === 'string' &&
      typeof title === 'string' &&
      among(statuses, status) &&
      people.some(({ name }) => name === owner) &&
      isDay(start) &&
      isDay(due);
    // A single unsound task discards the whole stored workspace, not just that task.
    if (kept.version !== 1 || kept.tasks.length > 300 || !kept.tasks.every(isSound)) return fresh;
    // Later spreads win: stored values replace the fresh ones, and fields that weren't stored keep
    // the fresh value. Search comes last, as the dialog is built with an empty search box.
    return {
      ...fresh,
      ...kept,
      // Whatever another version has added or left out, the views find what they need.
      tasks: kept.tasks.map((task) => ({ ...blank(task.id, task.project), ...task })),
      search: '',
    };
  } catch {
    return fresh;
  }
}

/**
 * The defaults of a task, used both for a new one and to fill gaps in a stored one.
 */
const blank = (id: string, project: string): Task => ({
  ...{ id, project, title: 'Untitled task', owner: people[0].name, status: 'To do', priority: 'Normal' },
  ...{ type: 'Planning', start: sampleToday, due: sampleToday, assets: 0, description: '', checklist: [], done: 0 },
});

/** A new task in the project that is shown, which no filter hides. */
export function addTask(space: Workspace, id: string, status: Status = 'To do', day = sampleToday): Task {
  const task = { ...blank(id, space.project), status, start: day, due: day };
  // The object in the list is the one returned, so what the details change in it is changed in the
  // workspace.
  space.tasks.push(task);
  Object.assign(space, { search: '', owner: '', status: '' });
  return task;
}

/**
 * Changes the task in place and keeps its rules; drawing and storing are left to the caller.
 */
export function editTask<Name extends keyof Task>(task: Task, name: Name, value: Task[Name]): void {
  // The old date stays, and the details write it back into their input.
  if ((name === 'start' || name === 'due') && !isDay(value)) return;
  task[name] = value;
  if (name === 'title') task.title = task.title.trim() || 'Untitled task';
  // Dates of this form compare correctly as text. If they are now out of order, the one just
  // edited wins: for 14 to 21 October, a start on the 25th moves the due date to the 25th.
  if (task.start <= task.due) return;
  if (name === 'start') task.due = task.start;
  else task.start = task.due;
}

export const tasksOf = ({ tasks, project }: Workspace): Task[] => tasks.filter((task) => task.project === project);

/**
 * The project's tasks that pass all three filters, in list order. The search looks in titles
 * alone, and an empty one is part of every title.
 */
export function visibleTasks(space: Workspace): Task[] {
  const wanted = space.search.toLowerCase();
  return tasksOf(space).filter(
    ({ title, owner, status }) =>
      title.toLowerCase().includes(wanted) &&
      (!space.owner || owner === space.owner) &&
      (!space.status || status === space.status),
  );
}

/**
 * The same sample days are busy whichever calendar is switched on; one is enough.
 */
export const isBusy = ({ providers }: Workspace, day: string): boolean => !!providers.length && busyDays.includes(day);

/**
 * toISOString gives the day in UTC, so dates passed here have to be built in UTC too, or the day
 * could be off by one.
 */
const dayText = (date: Date): string => date.toISOString().slice(0, 10);

export function shiftMonth(month: string, by: number): string {
  const [year = 0, number = 1] = month.split('-').map(Number);
  // Months count from 0 here, and Date.UTC carries over the year's end: 2026-12 and 1 ask for
  // month 12 of 2026, which is 2027-01. Using the first day avoids running past a short month.
  return dayText(new Date(Date.UTC(year, number - 1 + by, 1))).slice(0, 7);
}

/** The days of as many whole weeks, from Monday on, as the month needs. */
export function weeksOf(month: string): string[] {
  const first = new Date(`${month}-01`);
  // getUTCDay counts from Sunday as 0; this turns it into days since Monday. A Thursday, 4, gives
  // 3, and a Sunday gives 6.
  const before = (first.getUTCDay() + 6) % 7;
  const days = Math.ceil((before + daysOf(month).length) / 7) * 7;
  // Places before the month's first day give negative steps, which reach into the month before.
  // Adding whole days of milliseconds works because UTC has no clock changes.
  return Array.from({ length: days }, (_, at) => dayText(new Date(first.getTime() + (at - before) * 86_400_000)));
}

export function daysOf(month: string): string[] {
  // One day before the first of the next month is this month's last day, so leap years need no
  // case of their own.
  const count = new Date(Date.parse(`${shiftMonth(month, 1)}-01`) - 86_400_000).getUTCDate();
  return Array.from({ length: count }, (_, at) => `${month}-${String(at + 1).padStart(2, '0')}`);
}

/** The task's days within the month, from 1 on; nothing where it lies outside. */
export function barOf({ start, due }: Task, month: string): { from: number; to: number } | undefined {
  const days = daysOf(month);
  const last = days.at(-1)!;
  if (due < days[0]! || start > last) return undefined;
  // A date beyond the month is cut to its edge. For October, 28 September to 2 October gives 1 to
  // 2.
  return { from: start < days[0]! ? 1 : Number(start.slice(8)), to: due > last ? days.length : Number(due.slice(8)) };
}
