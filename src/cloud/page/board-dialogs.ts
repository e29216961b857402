// Creating and deleting boards without leaving the service's list. Both send the service's own forms, so it checks as
// much as ever.

import { make } from '../../page/elements.ts';

/**
 * Carries out the deletion and creation of boards by `fetch` from within the list. Deleting
 * catches a submit on the window before it reaches the form, and takes only a POST to
 * `/boards/<id>/delete` of this origin from a delete dialog; other submits go on as usual.
 * Creating fetches the service's page and moves a copy of its form into a dialog, from where it is
 * sent like an ordinary form.
 */
export function takeOverDeleting(): void {
  let isRunning = false;
  addEventListener(
    'submit',
    (event) => {
      const form = event.target as HTMLFormElement;
      const dialog = form.closest<HTMLDialogElement>('#home-delete-board-dialog, .home-delete-board-dialog');
      const { origin, pathname } = new URL(form.action);
      // `/boards/a-1/delete` gives "a-1"; any other path gives no id, and the submit is left
      // alone.
      const [, id] = /^\/boards\/([\w-]+)\/delete$/.exec(pathname) ?? [];
      if (!dialog || !id || origin !== location.origin || form.method !== 'post') return;
      event.preventDefault();
      event.stopImmediatePropagation();
      // Comes after the submit has been stopped, so a second press during a deletion is swallowed
      // instead of being sent by the browser.
      if (isRunning) return;
      isRunning = true;
      void deleteBoard(id, form, event.submitter).then((refusal) => {
        isRunning = false;
        if (!refusal) dialog.close();
      });
    },
    true,
  );
}

/** Answers why it could not be, if so. */
async function deleteBoard(id: string, form: HTMLFormElement, submitter: HTMLElement | null): Promise<string> {
  const buttons = [...form.querySelectorAll('button')];
  const line = form.querySelector('.field-error') ?? make('p', { className: 'field-error', role: 'alert' });
  // The line stands above the footer; a new one in a form without a footer goes to the end.
  form.querySelector('footer')?.before(line);
  if (!line.isConnected) form.append(line);
  line.textContent = '';
  // Read before the buttons are disabled, since a disabled button's name and value are left out of
  // the form's data.
  const fields = new URLSearchParams(new FormData(form, submitter) as never);
  for (const button of buttons) button.disabled = true;
  try {
    const answer = await fetch(form.action, { method: 'POST', body: fields });
    // `fetch` follows redirects, so success shows only in where it ended: an answer of 200 from
    // another page counts as a failure.
    if (!answer.ok || !answer.redirected || new URL(answer.url).pathname !== '/boards/deleted')
      throw new Error('The board could not be deleted. Your Home view has been kept.');
  } catch (error) {
    line.textContent = (error as Error).message;
    return line.textContent;
  } finally {
    for (const button of buttons) button.disabled = false;
  }
  line.remove();
  // The id has only letters, digits, "_" and "-", so it fits into the quoted selector without
  // escaping.
  document.querySelector(`.board-tile[data-board="${id}"]`)?.remove();
  announce('Board deleted. You can restore it from Recently deleted.');
  return '';
}

/** The list's last line says what has just happened. */
function announce(sentence: string): void {
  const note = document.querySelector('.home-note') ?? make('p', { role: 'status' });
  if (!note.isConnected) document.body.append(note);
  note.textContent = sentence;
}

export function takeOverCreating(): void {
  // That version of the page has a dialog of its own.
  if (document.documentElement.dataset['uiReskin'] === 'v1') return;
  for (const link of document.querySelectorAll<HTMLAnchorElement>('a[href="/boards/new"]'))
    link.addEventListener('click', (event) => {
      // With one of these keys the browser opens the link in its own way, such as in a new tab.
      if (event.ctrlKey || event.shiftKey || event.metaKey) return;
      event.preventDefault();
      void createBoard();
    });
}

async function createBoard(): Promise<void> {
  const status = make('p', { role: 'status' }, 'Loading…');
  const dialog = make(
    'dialog',
    { id: 'home-create-board-dialog', ariaLabel: 'Create board' },
    make('h2', {}, 'Create board'),
    status,
  );
  dialog.addEventListener('close', () => dialog.remove());
  // Also by a press beside it.
  dialog.setAttribute('closedby', 'any');
  document.body.append(dialog);
  dialog.showModal();

  // A failed connection and a refusing answer both become `undefined`, and so lead to the same
  // message.
  const page = await fetch('/boards/new').then(
    (answer) => (answer.ok ? answer.text() : undefined),
    () => undefined,
  );
  if (page === undefined) {
    status.textContent = 'Could not load board creation. Try again.';
    return;
  }
  const read = new DOMParser().parseFromString(page, 'text/html');
  const form = [...read.forms].find((each) => each.getAttribute('action') === '/boards/new' && each.method === 'post');
  if (!form) {
    status.textContent = 'Please sign in again to create a board.';
    return;
  }
  // The dialog may have been closed while the page was loading, and has then already been removed.
  if (!dialog.open) return;
  const copy = document.importNode(form, true);
  const cancel = make('button', { type: 'button', onclick: () => dialog.close() }, 'Cancel');
  const footer = copy.querySelector('footer');
  if (footer) footer.prepend(cancel);
  else copy.append(cancel);
  status.replaceWith(copy);
  copy.querySelector<HTMLElement>('[name="name"]')?.focus();
}
