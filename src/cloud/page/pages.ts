// The script of the online service's pages. It runs in browsers and in Home; everything here works on markup that the
// service has written.

import { installFieldErrors } from '../../chrome/page/field-errors.ts';
import { installCopiedFields } from '../../page/inputs.ts';
import { counted } from '../../text/counted.ts';
import { folded } from '../../text/folded.ts';
import { type HomeOrder, homeCookie, homeOrder } from '../home-list.ts';
import { when } from '../when.ts';

const all = <E extends Element>(selector: string, within: ParentNode = document): E[] => [
  ...within.querySelectorAll<E>(selector),
];

// The service doesn't know where its reader lives.
for (const time of all<HTMLTimeElement>('time'))
  time.textContent = when(Date.parse(time.dateTime), Date.now(), time.dataset['time'] !== undefined);

dropLeftover();
closeMenus();
fillMenus();
for (const list of all<HTMLElement>('.home-page .ungrouped-boards')) arrange(list);
askFirst();
sendOnce();
stayInPlace();
beginToWrite();
installFieldErrors();
copyOnClick();
keepChoices();
installCopiedFields();
for (const field of all<HTMLInputElement>('input[type="file"][data-into]')) takePicture(field);

/** The second press of a double click may come when its first has led here: it isn't meant for what stands there now. */
function dropLeftover(): void {
  let isMeant = false;
  const drop = (event: MouseEvent): void => {
    if (event.detail < 2) isMeant = true;
    if (isMeant) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('click', drop, true);
}

/** Menus close when the pointer goes down elsewhere, and on Escape. */
function closeMenus(): void {
  const menus = () => all<HTMLDetailsElement>('details:is(.home-account, .board-actions)[open]');
  document.addEventListener('pointerdown', ({ target }) => {
    for (const menu of menus()) if (!menu.contains(target as Node)) menu.open = false;
  });
  document.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    for (const menu of menus()) close(menu);
  });
}

/** The menu of a board is made when it is opened for the first time. */
function fillMenus(): void {
  const template = document.querySelector<HTMLTemplateElement>('#board-menu');
  document.addEventListener('click', ({ target }) => {
    const actions = (target as Element).closest('.board-actions');
    if (!actions || actions.childElementCount > 1) return;
    const { board = '', name = '', owned } = actions.closest<HTMLElement>('.board-tile')!.dataset;
    const menu = document.importNode(template!.content, true);
    if (owned !== 'mine') for (const entry of all('.for-owner', menu)) entry.remove();
    for (const link of all<HTMLAnchorElement>('a', menu)) link.href = link.href.replace('BOARD', board);
    for (const { dataset } of all<HTMLElement>('[data-action]', menu))
      Object.assign(dataset, { name, action: dataset['action']!.replace('BOARD', board) });
    actions.append(menu);
  });
}

/** What a form answers is mostly the same page, with a word beside the button that was pressed. */
function stayInPlace(): void {
  const key = 'sent-from';
  const [title, top] = sessionStorage.getItem(key)?.split('\n') ?? [];
  sessionStorage.removeItem(key);
  const { body } = document;
  if (title === document.title) body.scrollTop = Number(top);
  addEventListener('submit', () => sessionStorage.setItem(key, `${document.title}\n${body.scrollTop}`));
}

/** A field that may lie further down takes the keyboard, and the page stays at its head until something is written. */
function beginToWrite(): void {
  if (!document.querySelector('[autofocus]'))
    document.querySelector<HTMLElement>('[data-first]')?.focus({ preventScroll: true });
}

/** The keyboard goes back to where the menu was opened. */
function close(menu: HTMLDetailsElement): void {
  menu.open = false;
  menu.querySelector('summary')?.focus();
}

/** Searches, filters and sorts what is there; only the layout and the order are kept. */
function arrange(list: HTMLElement): void {
  const search = document.querySelector<HTMLInputElement>('#home-search input');
  const owner = document.querySelector<HTMLSelectElement>('#home-owner');
  const order = document.querySelector<HTMLSelectElement>('#home-order');
  const layouts = all<HTMLButtonElement>('#home-layout-switch > button');
  if (!search || !owner || !order) return;
  const tiles = () => all<HTMLElement>('.board-tile', list);

  const filter = () => {
    const words = folded(search.value.trim());
    let shown = 0;
    for (const tile of tiles()) {
      const { name = '', owned } = tile.dataset;
      tile.hidden = !folded(name).includes(words) || (owner.value !== '' && owned !== owner.value);
      if (!tile.hidden) shown++;
    }
    const count = document.querySelector('#home-count');
    if (count) count.textContent = counted(shown, 'board');
    for (const nothing of all<HTMLElement>('.home-nothing')) nothing.hidden = shown > 0;
  };
  const sort = () => {
    const compare = homeOrder(order.value as HomeOrder);
    const entry = ({ dataset: { name = '', edited, visited } }: HTMLElement) => ({
      name,
      edited: Number(edited),
      visited: Number(visited),
    });
    list.append(...tiles().sort((a, b) => compare(entry(a), entry(b))));
  };
  const keep = () => {
    const layout = list.classList.contains('list') ? 'list' : 'tiles';
    // biome-ignore lint/suspicious/noDocumentCookie: the service reads it before it writes the next list.
    document.cookie = `${homeCookie}=${layout}.${order.value}; path=/; max-age=31536000; samesite=lax`;
  };

  search.addEventListener('input', filter);
  owner.addEventListener('change', filter);
  order.addEventListener('change', () => {
    sort();
    keep();
  });
  for (const button of layouts)
    button.addEventListener('click', () => {
      list.classList.toggle('list', button.value === 'list');
      for (const each of layouts) each.ariaPressed = String(each === button);
      keep();
    });
}

/** Nothing is taken away before its question has been answered. */
function askFirst(): void {
  document.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-asks]');
    const { asks = '', name = '', action = '' } = button?.dataset ?? {};
    const dialog = document.getElementById(asks) as HTMLDialogElement | null;
    if (!dialog) return;
    const menu = button!.closest('details');
    if (menu) close(menu);
    dialog.querySelector('h2 > span')!.textContent = name;
    dialog.querySelector('form')!.action = action;
    dialog.showModal();
  });
  for (const cancel of all<HTMLButtonElement>('dialog [value="cancel"]'))
    cancel.addEventListener('click', () => cancel.closest('dialog')!.close());
}

/** However often a button is pressed: each time would make another board, or ask for an account that is there already. */
function sendOnce(): void {
  let sent = new WeakSet<EventTarget>();
  document.addEventListener('submit', (event) => {
    if (event.defaultPrevented) return;
    if (sent.has(event.target!)) event.preventDefault();
    sent.add(event.target!);
    const waiting = event.submitter?.dataset['waiting'];
    if (waiting) event.submitter!.textContent = waiting;
  });
  // Its reader has come back to the page.
  addEventListener('pageshow', () => (sent = new WeakSet()));
}

/** Some choices of a form count at once. One that can't be kept sends the form, which says why. */
function keepChoices(): void {
  let last: Promise<unknown> = Promise.resolve();
  document.addEventListener('change', ({ target }) => {
    const field = target as HTMLInputElement;
    const { form } = field;
    const status = form?.querySelector('footer [role="status"]');
    if (!form || !status) return;
    status.textContent = '';
    if (!('keeps' in field.dataset)) return;
    const body = new URLSearchParams({ [field.name]: field.value });
    last = last.then(async () => {
      // The window may close right after the choice.
      const sent = fetch(location.pathname, { method: 'POST', body, keepalive: true, redirect: 'manual' });
      const answer = await sent.catch(() => undefined);
      if (answer?.type === 'opaqueredirect') status.textContent = 'Saved.';
      else form.requestSubmit();
    });
  });
}

/** Buttons copy the field beside them. */
function copyOnClick(): void {
  for (const button of all<HTMLButtonElement>('[data-copies]'))
    button.addEventListener('click', async () => {
      const field = button.parentElement!.querySelector('input')!;
      field.select();
      await navigator.clipboard.writeText(field.value);
      button.textContent = 'Copied';
    });
}

const pictureSize = 256;

/** Makes the chosen picture a small square one, and puts it into the field that is sent. */
function takePicture(field: HTMLInputElement): void {
  const into = document.querySelector<HTMLInputElement>(`input[name="${field.dataset['into']}"]`)!;
  field.addEventListener('change', async () => {
    const file = field.files?.[0];
    if (!file) return;
    const picture = await createImageBitmap(file).catch(() => undefined);
    if (!picture) return field.setCustomValidity('This picture can’t be read. Choose another.');
    field.setCustomValidity('');
    const { width, height } = picture;
    const side = Math.min(width, height);
    const canvas = Object.assign(document.createElement('canvas'), { width: pictureSize, height: pictureSize });
    const place = [(width - side) / 2, (height - side) / 2, side, side, 0, 0, pictureSize, pictureSize] as const;
    canvas.getContext('2d')!.drawImage(picture, ...place);
    into.disabled = false;
    into.value = canvas.toDataURL('image/jpeg', 0.9);
    const shown = document.createElement('img');
    shown.alt = '';
    shown.src = into.value;
    field.closest('.line')?.querySelector('.avatar')?.replaceChildren(shown);
  });
}
