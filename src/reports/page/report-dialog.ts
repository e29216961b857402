// "Report a bug or request": the user's words, and a picture if he likes. What couldn't be sent stays in the dialog.

import { dataUrl } from '../../page/data-url.ts';
import { openDialog } from '../../page/dialog.ts';
import { hearDrag, make } from '../../page/elements.ts';
import { type IconName, icon } from '../../page/icons.ts';
import { attempt, call } from '../../page/results.ts';
import { largeImage, limits } from '../report.ts';

/**
 * The name goes into the description as a prefix, and the first entry is chosen at the start.
 */
const types = [
  ['Bug', 'bug'],
  ['Feature request', 'spark'],
] as const;
const pictures = /^image\/(png|jpeg|webp|gif|bmp|avif)$/;

/**
 * Shared by all calls, so that a second request to open does nothing until the dialog's `close`
 * event resets it.
 */
let isOpen = false;

export function openReport(context = ''): void {
  if (isOpen) return;
  isOpen = true;
  // Made once per opening, not per sending: a second try carries the same id, by which the service
  // knows a report it already has.
  const id = crypto.randomUUID();
  let type: string = types[0][0];
  let screenshot: string | null = null;
  let isSending = false;

  const status = make('p', { className: 'report-status', role: 'status' });
  /** A refusal stands where the user looks. */
  const saying = (work: () => unknown) => () => attempt((text) => (status.textContent = text), work);
  // A failure in `press` ends up as text in the status line, so the handlers below simply throw.
  const labelled = (name: IconName, text: string, press: () => unknown): HTMLButtonElement =>
    make('button', { type: 'button', onclick: saying(press) }, icon(name), text);

  const tabs = types.map(([name, picture]) => {
    const tab = make('button', { type: 'button', role: 'tab', onclick: () => choose(name) }, icon(picture), name);
    tab.addEventListener('keydown', ({ key }) => {
      if (key !== 'ArrowLeft' && key !== 'ArrowRight') return;
      // Either arrow leads to the other tab, which holds only while there are exactly two types.
      const other = tabs.find((one) => one !== tab)!;
      other.click();
      other.focus();
    });
    return tab;
  });
  // Only the chosen tab stays in the Tab order; the arrow keys reach the other. `tabs` follows the
  // order of `types`, so one index serves both.
  const choose = (name: string): void => {
    type = name;
    for (const [at, tab] of tabs.entries()) {
      const isChosen = types[at]![0] === name;
      tab.ariaSelected = String(isChosen);
      tab.tabIndex = isChosen ? 0 : -1;
    }
  };
  choose(type);

  // 5500 leaves room for the prefixes under the limit of 6000: "[Feature request] " takes 18
  // characters and a context of 300 takes 303 with its brackets and space, 5821 in all.
  const words = make('textarea', {
    ...{ rows: 6, maxLength: 5500, ariaLabel: 'Bug description' },
    placeholder: 'What happened, or what would you like to do?',
  });
  const preview = make('img', { alt: 'Attached screenshot' });
  const remove = make('button', { type: 'button', onclick: () => show(null) }, 'Remove screenshot');
  const shown = make('div', { className: 'report-screenshot', hidden: true }, preview, remove);
  // Every change of the screenshot goes through here, which keeps the value to be sent, the
  // preview and the status line in step.
  const show = (next: string | null): void => {
    screenshot = next;
    shown.hidden = !next;
    if (next) preview.src = next;
    else preview.removeAttribute('src');
    status.textContent = next ? 'Screenshot attached.' : '';
  };

  const take = async (file: File | undefined): Promise<void> => {
    if (!file || !pictures.test(file.type)) throw new Error('Paste or drop an image.');
    if (file.size > limits.file) throw new Error(largeImage);
    const address = await dataUrl(file).catch((cause) => {
      throw new Error('Could not read image.', { cause });
    });
    // Only the part after the comma is sent, since the core accepts bare base64:
    // "data:image/png;base64,iVBO" becomes "iVBO". The answer is the re-encoded PNG, and that is
    // what gets attached.
    show(await call(board.bugReport('image', { bytes: address.slice(address.indexOf(',') + 1) })));
  };
  const attach = labelled('attach', 'Attach', async () => {
    const chosen = await call(board.bugReport('choose'));
    // Null means the user chose nothing; a screenshot attached earlier then stays.
    if (chosen) show(chosen);
  });
  const capture = labelled('snip', 'Capture app', async () => {
    dialog.classList.add('capturing');
    try {
      // Two frames let the style of `capturing` reach the screen before the window is captured.
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
      show(await call(board.bugReport('capture')));
    } finally {
      dialog.classList.remove('capturing');
    }
  });

  const platform = make('p', { hidden: true });
  const leave = make('button', { type: 'button', value: 'cancel' }, 'Cancel');
  const send = make('button', { type: 'button', className: 'primary' }, 'Send report');
  send.onclick = saying(async () => {
    if (!words.value.trim()) {
      words.focus();
      throw new Error('Please describe the problem or request.');
    }
    const controls = [send, leave, words, attach, capture, remove];
    // The flag covers what disabled buttons can't stop: paste, drop and Escape.
    const setSending = (isNow: boolean): void => {
      isSending = isNow;
      for (const control of controls) control.disabled = isNow;
      // The browser lets a page refuse Escape only once.
      dialog.setAttribute('closedby', isNow ? 'none' : 'closerequest');
    };
    setSending(true);
    status.textContent = 'Sending report…';
    try {
      // An empty context stays an empty string and adds no brackets. With "Home boards" the text
      // becomes "[Bug] [Home boards] It blinks."
      const place = context && `[${context.slice(0, 300)}] `;
      const description = `[${type}] ${place}${words.value}`;
      const report = await call(board.bugReport('submit', { id, description, screenshot }));
      status.textContent = `Thanks — received. Reference ${report.id.slice(0, 8)}`;
      // A report that got through can't be sent again from this dialog; only closing is left.
      send.hidden = true;
      leave.textContent = 'Close';
    } finally {
      // After a failure too the controls come back, with words, picture and id untouched for
      // another try.
      setSending(false);
    }
    // This has to follow the unlocking, as a disabled button can't take focus. A failed sending
    // never gets here.
    leave.focus();
  });

  const hint = make('p', {}, 'Paste or drag an image here, attach a file, or capture the app.');
  const dialog = openDialog(
    {
      ...{ title: 'Report a bug or request', ariaLabel: 'Submit a bug', className: 'report-dialog medium' },
      ...{ cross: 'Close report', outlivesBoard: true },
    },
    make('div', { className: 'report-types', role: 'tablist', ariaLabel: 'Report type' }, ...tabs),
    make('p', { className: 'report-context' }, context),
    make('label', {}, make('span', {}, 'What happened?'), words),
    make('div', { className: 'report-attach' }, hint, attach, capture),
    shown,
    platform,
    status,
    make('footer', {}, leave, send),
  );

  dialog.addEventListener('paste', (event) => {
    const picture = [...(event.clipboardData?.files ?? [])].find((file) => file.type.startsWith('image/'));
    // Without a picture the event goes its usual way, so text can still be pasted into the words.
    if (!picture || isSending) return;
    event.preventDefault();
    event.stopPropagation();
    void saying(() => take(picture))();
  });
  const mark = (isOver: boolean): unknown => dialog.classList.toggle('drop', isOver);
  hearDrag(dialog, (event) => {
    event.preventDefault();
    event.stopPropagation();
    mark(true);
  });
  dialog.addEventListener('dragleave', ({ relatedTarget }) => {
    // The event also fires when the pointer moves between elements inside the dialog; the mark
    // goes only when it really leaves.
    if (!dialog.contains(relatedTarget as Node)) mark(false);
  });
  dialog.addEventListener('drop', (event) => {
    // Refused even during sending, or the browser might open the dropped file itself.
    event.preventDefault();
    event.stopPropagation();
    mark(false);
    if (!isSending) void saying(() => take(event.dataTransfer?.files[0]))();
  });
  dialog.addEventListener('cancel', (event) => {
    if (isSending) event.preventDefault();
  });
  dialog.addEventListener('close', () => {
    isOpen = false;
  });
  dialog.dataset['staysOpen'] = '';
  words.focus();
  // A failure is ignored, since the report doesn't depend on this line: the core adds the platform
  // itself.
  void call(board.bugReport('metadata')).then(
    ({ appVersion, os, arch }) => (platform.textContent = `Quillfen ${appVersion} · ${os} · ${arch}`),
    () => {},
  );
}
