// The picker of GIFs, which stands in the chat above the composer. The workspace's owner connects GIPHY once, with a key.

import { sentence } from '../../../bridge/bridge.ts';
import { isolated } from '../../../model/isolated.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { attempt, call, pressedOnce } from '../../../page/results.ts';
import { gifsOnPage } from '../../gifs.ts';
import type { Gif } from '../../messages.ts';
import { ask, contextChanged, generation, stateChanged } from '../state.ts';
import { gifSource } from './picture.ts';

type Choose = (gif: Gif) => void;

const columnWidth = 170;
const gap = 8;
/** In milliseconds, after the last key. */
const pause = 450;

/**
 * Set exactly while a picker is open, which is how `toggleGifPicker` knows to close instead of
 * opening a second one.
 */
let close: (() => void) | undefined;

/** Opens the picker above the composer, or closes it. */
export function toggleGifPicker(composer: HTMLElement, opener: HTMLElement, choose: Choose): void {
  if (close) {
    close();
    return;
  }
  const began = generation;
  const content = make('div', { className: 'bc-gif-content' });
  const leave = signButton('close', 'Close', () => close?.());
  const footer = make('footer', {}, make('small', {}, 'Powered by GIPHY'));
  const picker = make(
    'section',
    { className: 'bc-gifs floats', ariaLabel: 'GIPHY GIF picker', tabIndex: -1 },
    make('header', {}, make('h2', {}, 'Find a GIF'), leave),
    content,
    footer,
  );
  const isOpen = (): boolean => picker.isConnected && generation === began;
  // It goes with its conversation, and with the panel.
  const stops = [contextChanged, stateChanged].map((news) => news.hear(() => generation !== began && close?.()));
  // Clears itself first, so a call during the teardown does nothing. It then undoes what opening
  // has set up outside the picker: the two listeners for news, the key handler, the observer and
  // the opener's state.
  close = () => {
    close = undefined;
    for (const stop of stops) stop();
    composer.removeEventListener('keydown', leaveByKey);
    sizes.disconnect();
    picker.remove();
    opener.ariaExpanded = null;
  };
  // The focus may still be on the button that has opened it. The next press closes the chat.
  const leaveByKey = (event: KeyboardEvent): void => {
    if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return;
    event.preventDefault();
    event.stopPropagation();
    close?.();
    composer.querySelector<HTMLElement>('[contenteditable]')?.focus();
  };
  composer.addEventListener('keydown', leaveByKey);
  composer.prepend(picker);
  opener.ariaExpanded = 'true';
  // Over the messages, as far up as they go.
  const around = composer.previousElementSibling ?? composer.parentElement!;
  const sizes = new ResizeObserver(() => {
    // With the top of `around` at 100 and the composer's at 600 there is room for 500, and the
    // picker gets 484px, which leaves two gaps.
    const room = composer.getBoundingClientRect().top - around.getBoundingClientRect().top;
    picker.style.height = `${room - 2 * gap}px`;
  });
  // Either one can change the room when it grows or shrinks. An observer also reports once when it
  // begins, and that sets the first height.
  for (const each of [around, composer]) sizes.observe(each);

  const config = ask('giphy-config');
  let key = '';
  // An empty `key` means that the settings haven't come or hold none, so the search waits for
  // them. A given `withKey` goes before both, so that a new key can be tried before it is stored.
  // With no key at all it answers an empty list and sends no request.
  const find = async (query: string, offset: number, withKey = key): Promise<Gif[]> => {
    const known = withKey || (await config).key;
    return known ? call(board.findGifs({ key: known, query, offset })) : [];
  };
  const search = (first?: Gif[]): void => {
    const view = searchView({
      find,
      isOpen,
      first,
      isConnected: () => !!key,
      choose: (gif) => {
        close?.();
        choose(gif);
      },
    });
    content.replaceChildren(...view);
    content.querySelector('input')!.focus({ preventScroll: true });
  };
  const connect = (mayConnect: boolean): void => {
    if (!mayConnect) {
      content.replaceChildren('GIPHY hasn’t been connected yet. Ask your team owner to add an integration key.');
      return;
    }
    content.replaceChildren(
      connectForm(async (written) => {
        // The written key is tried with a real search before it is stored: if that throws,
        // `giphy-connect` is never reached. The GIFs it brings become the first page, which saves
        // a second request. `key` must be set before `search`, since later searches read it.
        const first = await find('', 0, written);
        if (!isOpen()) return;
        await ask('giphy-connect', { key: written });
        key = written;
        if (isOpen()) search(first);
      }),
    );
    content.querySelector('input')?.focus({ preventScroll: true });
  };

  // Who knows what he looks for types it at once.
  search();
  // The search is already shown when the settings arrive. With a key it goes on as it is; without
  // one, `connect` puts the form in its place, or a hint for those who can't configure.
  config.then(
    ({ key: known, canConfigure }) => {
      if (!isOpen()) return;
      key = known;
      if (canConfigure) footer.prepend(button('Connection', () => connect(true), { className: 'small' }));
      if (!key) connect(canConfigure);
    },
    (error) => content.replaceChildren(sentence(error)),
  );
}

function connectForm(connect: (key: string) => Promise<void>): HTMLElement {
  const site = make('a', { href: 'https://developers.giphy.com/' }, 'developers.giphy.com');
  site.addEventListener('click', (event) => {
    event.preventDefault();
    void board.openLink(site.href);
  });
  const field = make('input', {
    ...{ type: 'password', placeholder: 'GIPHY API key', ariaLabel: 'GIPHY API key', autocomplete: 'off' },
  });
  const note = make('p', { className: 'hint', role: 'status' });
  const say = (fault: string): void => void (note.textContent = fault || 'Checking key…');
  const check = () => attempt(say, () => connect(field.value.trim()));
  const send = button('Connect GIPHY', (from) => pressedOnce(from, check), { className: 'primary' });
  const text = make(
    'p',
    {},
    'Connect GIPHY once for your team. Create an API key at ',
    site,
    ', then enter it here. GIPHY integration keys are client-visible; use a key made for Quillfen.',
  );
  return make('div', { className: 'bc-gif-connect' }, text, field, send, note);
}

type Search = {
  find(query: string, offset: number): Promise<Gif[]>;
  isOpen(): boolean;
  isConnected(): boolean;
  readonly first: Gif[] | undefined;
  readonly choose: Choose;
};

function searchView({ find, isOpen, isConnected, first, choose }: Search): HTMLElement[] {
  const field = make('input', { type: 'search', placeholder: 'Search GIPHY…', ariaLabel: 'Search GIPHY' });
  const columns = [make('div'), make('div')];
  let heights = [0, 0];
  const note = make('p', { className: 'hint', role: 'status' });
  const more = button('Load more', () => load(false), { className: 'small', hidden: true });
  const results = make(
    'div',
    { className: 'bc-gif-results' },
    make('div', { className: 'bc-gif-columns' }, ...columns),
  );
  results.append(note, more);

  let offset = 0;
  // The number of the newest request. Typing raises it too, so an answer to the old words is
  // dropped even before the next search has begun.
  let latest = 0;
  let timer = 0;
  const put = (gifs: readonly Gif[]): void => {
    for (const gif of gifs) {
      const { title, width, height } = gif;
      const image = make('img', { loading: 'lazy', alt: '', width, height, draggable: false });
      image.src = gifSource(gif.preview);
      const result = make('button', { type: 'button', className: 'bc-giphy-result', title }, image);
      result.ariaLabel = `Choose ${isolated(title)}`;
      result.addEventListener('click', () => choose(gif));
      const shorter = heights[1]! < heights[0]! ? 1 : 0;
      const column = columns[shorter]!;
      column.append(result);
      // Heights are reckoned, not measured, as the pictures load lazily. In columns 170 wide, a
      // GIF of 200×100 goes left and adds 170 * 100 / 200 + 8 = 93; one of 200×300 then goes right
      // and adds 263; the third goes left again. Equal heights mean left.
      heights[shorter]! += ((column.clientWidth || columnWidth) * height) / width + gap;
    }
    // Moves by a whole page even if fewer came, as `more` is hidden then. A last page that is
    // exactly full leaves the button, and the next press brings an empty page that hides it.
    offset += gifsOnPage;
    note.textContent =
      gifs.length || columns.some((column) => column.childElementCount) ? '' : 'No GIFs found. Try another search.';
    more.hidden = gifs.length < gifsOnPage;
  };
  const load = async (isNew: boolean): Promise<void> => {
    // Enter may come before the pause is over; the waiting search would repeat this one.
    clearTimeout(timer);
    const request = ++latest;
    if (isNew) {
      offset = 0;
      heights = [0, 0];
      for (const column of columns) column.replaceChildren();
      more.hidden = true;
    }
    note.textContent = isConnected() ? 'Loading GIFs…' : 'Connecting…';
    more.disabled = true;
    try {
      const gifs = await find(field.value.trim(), offset);
      if (request === latest && isOpen()) put(gifs);
    } catch (error) {
      // After a failed "Load more" the offset hasn't moved, so another press asks for the same
      // page.
      if (request === latest) note.textContent = sentence(error);
    } finally {
      if (request === latest) more.disabled = false;
    }
  };
  field.addEventListener('input', () => {
    clearTimeout(timer);
    latest++;
    timer = window.setTimeout(() => isOpen() && void load(true), pause);
  });
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    void load(true);
  });
  // Put off until the caller has placed the view, as `put` reads the widths of the columns.
  if (first) queueMicrotask(() => put(first));
  else void load(true);
  return [field, results];
}
