// The cards below a message, one for each link that it shares. The page fetches nothing: the core looks at public pages
// alone, and only when a card comes into view.

import { installVideoControls } from '../../../media/page/video-controls.ts';
import { closePlayer, make } from '../../../page/elements.ts';
import { painted } from '../../../page/frames.ts';
import { icon } from '../../../page/icons.ts';
import { uid } from '../../../page/ids.ts';
import { loadable } from '../../../page/loadable.ts';
import { onceSeen } from '../../../page/once-seen.ts';
import { call, run } from '../../../page/results.ts';
import type { LinkPreview } from '../../link-preview.ts';
import { sharedLinks } from '../../shared-links.ts';

const selector = '.bc-link-preview';
const disposals = new WeakMap<Element, () => void>();

/** In pixels, from the view: so near a card is filled. */
const near = 100;

/** Adds the cards for the links in a text. */
export function mountLinkPreviews(parent: Element, text: string): void {
  if ('chatPreview' in board) parent.append(...sharedLinks(text).map(card));
}

/** To be called before cards leave the page for good: stops their players and what is still being fetched. */
export function disposeLinkPreviews(root: Element): void {
  for (const card of [root, ...root.querySelectorAll(selector)]) disposals.get(card)?.();
}

function card(url: string): HTMLElement {
  const id = uid();
  const { host } = new URL(url);
  const title = make('strong', { dir: 'auto' }, host);
  const byline = make('small', { dir: 'auto' }, 'Link preview');
  const stage = make('div', { className: 'bc-link-stage' });
  const note = make('p', { className: 'bc-link-note', role: 'status' });
  const original = make('button', { type: 'button', className: 'small', ariaLabel: 'Open original link' }, 'Open');
  original.append(icon('external'));
  const address = make('button', { type: 'button', className: 'figure', title: url });
  address.append(make('span', {}, url.replace('https://', '')));
  const actions = make('footer', {}, original, address);
  const element = make(
    'div',
    { className: 'bc-link-preview' },
    make('div', { className: 'bc-link-words' }, title, byline, note),
    stage,
    actions,
  );
  for (const button of [original, address])
    button.addEventListener(
      'click',
      run(() => call(board.openLink(url))),
    );

  let isDisposed = false;
  let stop: (() => void) | undefined;
  disposals.set(element, () => {
    if (isDisposed) return;
    isDisposed = true;
    stop?.();
    void board.chatPreview('cancel', { id }).catch(() => {});
  });

  function draw(found: LinkPreview): void {
    title.textContent = found.title || host;
    byline.textContent = [found.author, found.provider].filter(Boolean).join(' · ');
    if (found.description) byline.after(make('p', { dir: 'auto' }, found.description));
    // Whatever answered: nothing but a picture that is here already.
    if (found.thumbnail?.startsWith('data:image/')) {
      const picture = make('img', { alt: '', draggable: false });
      picture.addEventListener('error', () => picture.remove());
      // The list keeps its place when it grows.
      picture.addEventListener('load', () => element.dispatchEvent(new Event('load', { bubbles: true })));
      picture.src = found.thumbnail;
      stage.append(picture);
    }
    if (!found.available) note.textContent = 'Preview unavailable';
    else if (found.embed || found.media?.startsWith('vqchat:'))
      stop = offerPlayer(element, found, { stage, note, actions });
  }

  onceSeen(element, near, async () => {
    try {
      const found = await call(board.chatPreview('get', { id, url }));
      if (isDisposed) return;
      if (found) draw(found);
      else note.textContent = 'Preview unavailable';
    } catch {
      if (!isDisposed) note.textContent = 'Preview unavailable';
    }
  });
  return element;
}

/** A film or a sound plays in its card. Answers the way to stop it. */
function offerPlayer(
  element: HTMLElement,
  found: LinkPreview,
  { stage, note, actions }: { stage: HTMLElement; note: HTMLElement; actions: HTMLElement },
): () => void {
  const play = make('button', { type: 'button', className: 'small' }, icon('play'), 'Play');
  const close = make('button', { type: 'button', className: 'small', hidden: true }, 'Close player');
  let end: (() => void) | undefined;
  const show = (isPlaying: boolean): void => {
    element.classList.toggle('playing', isPlaying);
    play.hidden = isPlaying;
    close.hidden = !isPlaying;
  };
  const stop = (): void => {
    end?.();
    end = undefined;
    show(false);
  };
  const fail = (): void => {
    if (!end) return;
    stop();
    note.textContent = 'Inline playback unavailable. Open the original link.';
  };
  play.addEventListener('click', () => {
    end = found.embed ? embed(stage, found) : playFile(stage, found, fail);
    note.textContent = found.embed ? 'If playback is restricted, open the original link.' : '';
    show(true);
    // At its end, a list grows upwards.
    void painted().then(() => element.scrollIntoView({ block: 'nearest' }));
  });
  close.addEventListener('click', () => {
    stop();
    note.textContent = '';
  });
  actions.prepend(play, close);
  return stop;
}

/** Both answer the way to end it. */
function embed(stage: HTMLElement, { embed = '', title }: LinkPreview): () => void {
  // A title would lie over it as a hint.
  const frame = make('iframe', { className: 'bc-link-player', ariaLabel: title || 'Shared video' });
  frame.sandbox.add('allow-scripts', 'allow-same-origin', 'allow-presentation');
  frame.allow = 'fullscreen; picture-in-picture; encrypted-media';
  frame.referrerPolicy = 'strict-origin-when-cross-origin';
  frame.src = embed;
  stage.append(frame);
  return () => frame.remove();
}

function playFile(stage: HTMLElement, { kind, media = '' }: LinkPreview, fail: () => void): () => void {
  const player = make(kind === 'audio' ? 'audio' : 'video', { preload: 'metadata' });
  const frame = make('div', { className: `bc-${kind}` }, player);
  if (player instanceof HTMLVideoElement) installVideoControls(frame, player);
  else player.controls = true;
  player.addEventListener('error', fail);
  player.src = loadable(media);
  stage.append(frame);
  player.play().catch(() => {});
  return () => {
    player.pause();
    closePlayer(player);
    frame.remove();
  };
}
