// What opens at the side of the preview: one task's details, and the sample calendars.

import { make } from '../../../page/elements.ts';
import { labelled, selectOf, ticked } from '../../../page/inputs.ts';
import type { Preview } from './preview.ts';
import { calendars, editTask, people, priorities, projects, statuses, type Task, workTypes } from './sample.ts';
import { button } from './views.ts';

/**
 * The × runs open with undefined, which hides the side panel. As the sign says nothing by itself,
 * label becomes its tooltip and its accessible name.
 */
const head = (preview: Preview, title: string, label: string): HTMLElement =>
  make(
    'header',
    {},
    make('small', {}, title),
    button('×', () => preview.open(undefined), label),
  );

/**
 * Builds the panel's contents around the task object itself, so each edit reaches the workspace
 * directly. The caller puts the returned elements in place; a later draw doesn't rebuild them,
 * which lets the fields keep their focus while the views change.
 */
export function taskDetails(preview: Preview, task: Task): HTMLElement[] {
  // Ties an input to one field of the task and hands it back, so that it can be wrapped in a label
  // at once. A select must already have its options, or setting its value would choose nothing.
  const field = <F extends HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement>(
    input: F,
    name: 'title' | 'status' | 'owner' | 'start' | 'due' | 'priority' | 'type' | 'description',
  ): F => {
    input.value = task[name];
    input.addEventListener('change', () => {
      // The name is one of several fields here, so the compiler can't match the value's type to
      // it. The selects offer the same lists that the types are made from.
      editTask(task, name, input.value as never);
      preview.draw();
      // The other date may have moved along.
      input.value = task[name];
      // Both dates are written back whichever field changed. With 14 to 21 October, a due date of
      // the 10th makes the start the 10th too, and both inputs must show it.
      start.value = task.start;
      due.value = task.due;
    });
    return input;
  };
  const choices = (names: readonly string[]): HTMLSelectElement => selectOf(names.map((name) => [name, name] as const));
  // The two date inputs exist before any field is bound, because the change handler of every field
  // writes to them.
  const start = make('input', { type: 'date' });
  const due = make('input', { type: 'date' });

  const steps = make('fieldset', {});
  const drawSteps = (): void => {
    const { checklist, done } = task;
    // The fieldset stays in place and its contents are built anew, so the legend's count and the
    // ticks come from the same reading of the task.
    steps.replaceChildren(
      make('legend', {}, `The next steps ${done}/${checklist.length}`),
      ...checklist.map((step, at) => {
        const box = make('input', { type: 'checkbox', checked: at < done });
        box.addEventListener('change', () => {
          // Done is a count from the first step, so ticks have no gaps. Ticking the third of three
          // steps gives 3 and ticks all; unticking the second then gives 1 and clears the third as
          // well.
          task.done = box.checked ? at + 1 : at;
          drawSteps();
          // The redraw has removed the box that was pressed, and the focus with it. The new box at
          // the same place takes it back, so the keyboard can go on from there.
          steps.querySelectorAll('input')[at]?.focus();
          preview.draw();
        });
        return ticked(step, box);
      }),
      checklist.length ? '' : 'A fresh task. Room for the details.',
    );
  };
  drawSteps();

  const remove = (): void => {
    // The task is found by identity, in whatever workspace the preview holds now. The panel closes
    // before the draw, as it would otherwise go on editing a task that is no longer in the list.
    preview.space.tasks = preview.space.tasks.filter((one) => one !== task);
    preview.open(undefined);
    preview.draw();
    preview.say('Sample task removed. Reset the workspace any time.');
  };
  return [
    head(preview, 'TASK DETAILS', 'Close task details'),
    make('p', {}, `${task.type} · ${projects.find(({ id }) => id === task.project)?.name ?? ''}`),
    labelled('Task name', field(make('input', { maxLength: 180 }), 'title')),
    labelled('Status', field(choices(statuses), 'status')),
    labelled('Assigned to', field(choices(people.map(({ name }) => name)), 'owner')),
    labelled('Start date', field(start, 'start')),
    labelled('Due date', field(due, 'due')),
    labelled('Priority', field(choices(priorities), 'priority')),
    labelled('Work type', field(choices(workTypes), 'type')),
    labelled('Description', field(make('textarea', { maxLength: 1200, rows: 4 }), 'description')),
    steps,
    make('p', { className: 'attachment' }, `${task.assets || 'No'} sample references`),
    make('p', {}, 'Changes here update the sample table, board and calendar. Actual boards are untouched.'),
    button('Remove sample task', remove),
  ];
}

/**
 * Lists the sample calendars with a toggle for each. A toggle only adds its id to the workspace's
 * providers or takes it out; the calendar view reads that list when it is drawn.
 */
export function calendarConnections(preview: Preview): HTMLElement[] {
  const rows = calendars.map(({ id, name }) => {
    const toggle = button('', () => {
      const { providers } = preview.space;
      const isOn = !providers.includes(id);
      preview.space.providers = isOn ? [...providers, id] : providers.filter((one) => one !== id);
      // The draw below doesn't reach this panel, so the button updates its own text and pressed
      // state.
      show();
      preview.draw();
      preview.say(isOn ? 'Showing sample availability. No calendar is connected.' : 'Sample calendar hidden.');
    });
    const show = (): void => {
      const isOn = preview.space.providers.includes(id);
      toggle.textContent = isOn ? '✓ Previewing' : 'Preview';
      toggle.ariaPressed = String(isOn);
    };
    show();
    return make('p', { className: 'provider' }, name, toggle);
  });
  // Switches the view and leaves the side panel open, since draw doesn't touch it.
  const see = (): void => {
    preview.space.view = 'calendar';
    preview.draw();
  };
  return [
    head(preview, 'YOUR CALENDARS', 'Close calendar connections'),
    ...rows,
    make('p', {}, 'These are samples: nothing is signed in to or read.'),
    button('See the calendar ↗', see),
  ];
}
