// Images of a page: none shows before it has loaded, one that fails offers to try again, and any can be shown
// large. A script of its own, which puts itself to work as `quillfenImages`: the board's page includes it, the
// assistant's page loads it as a file.

import { make } from '../../page/elements.ts';

export type ViewerOptions = {
  /** A dialog to use instead of a new one. */
  dialog?: HTMLDialogElement;
  /** Answers the full image's address. */
  load?: () => Promise<string> | string;
  /** An address to show at once. */
  preview?: string;
  description?: string;
  download?: () => unknown;
  /** Offers the image at its natural size, too. */
  fullSize?: boolean;
};

/** An image may know its own way to load again. */
export type RetryImage = HTMLImageElement & { _retry?: () => unknown };

declare global {
  var quillfenImages: { open(options: ViewerOptions): HTMLDialogElement; scan(node: Node): void };
}

/** `image-surface` is the class of a frame that shows a faint tint until its image is there. */
const rules = `
img:not([data-image-ready="yes"]) { opacity: 0 !important; }
.image-surface:has(img:not([data-image-ready="yes"])) { background: color-mix(in srgb, currentcolor 6%, transparent); }
.image-notice { display: inline-flex; align-items: center; gap: 6px; font-size: 12.5px; }
#world .image-notice { position: absolute; inset: auto 8px 8px; z-index: 1; }
#world .image-notice > button { padding: 0; text-decoration: underline; }
dialog.image-viewer {
  display: flex; flex-direction: column; gap: 10px; width: fit-content; min-width: min(320px, 94vw);
  max-width: 94vw; max-height: 92vh; padding: 12px;
}
dialog.image-viewer::backdrop { background: rgb(0 0 0 / 72%); }
.image-viewer :is(h1, h2, h3, h4) { display: none; }
.image-viewer > img { min-width: 0; max-width: 100%; min-height: 0; max-height: calc(92vh - 80px); margin: auto; }
.image-viewer > img:not([data-image-ready="yes"]) { display: none; }
.image-viewer > p { margin: 0; }
.image-viewer > button { align-self: start; }
.image-viewer.zoomed { display: block; overflow: auto; }
.image-viewer.zoomed > img { max-width: none; max-height: none; margin-top: 10px; }
.image-viewer-actions { position: sticky; top: 0; left: 0; display: flex; justify-content: end; gap: 6px; }
`;

const notices = new WeakMap<HTMLImageElement, HTMLElement>();

if (!globalThis.quillfenImages) install();

function install(): void {
  globalThis.quillfenImages = { open, scan };
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(rules);
  document.adoptedStyleSheets.push(sheet);

  // Neither event bubbles, but both pass the document on their way down.
  for (const type of ['load', 'error'])
    document.addEventListener(type, ({ target }) => target instanceof HTMLImageElement && check(target), true);
  new MutationObserver((changes) => {
    for (const { type, target, addedNodes } of changes) {
      if (type === 'childList') for (const node of addedNodes) scan(node);
      else if (target instanceof HTMLImageElement) check(target);
    }
  }).observe(document, { childList: true, subtree: true, attributeFilter: ['src'] });
  scan(document);
}

function scan(node: Node): void {
  if (node instanceof HTMLImageElement) check(node);
  else if (node instanceof Element || node instanceof Document)
    for (const image of node.querySelectorAll('img')) check(image);
}

function check(image: HTMLImageElement): void {
  if (!image.complete) return;
  if (image.naturalWidth) {
    image.dataset['imageReady'] = 'yes';
    notices.get(image)?.remove();
  } else if (image.hasAttribute('src')) {
    // A source that has just been set may still count as complete.
    queueMicrotask(() => {
      if (image.complete && !image.naturalWidth && image.hasAttribute('src')) fail(image);
    });
  }
}

function fail(image: RetryImage): void {
  delete image.dataset['imageReady'];
  if (!image.isConnected || image.closest('.image-viewer') || notices.get(image)?.isConnected) return;
  const retry = make('button', { type: 'button', className: 'small' }, 'Retry');
  const notice = make('span', { className: 'image-notice', role: 'status' }, 'Image unavailable. ', retry);
  retry.addEventListener('click', (event) => {
    event.stopPropagation();
    event.preventDefault();
    notice.remove();
    const source = image.getAttribute('src');
    image.removeAttribute('src');
    if (image._retry) image._retry();
    else if (source) image.src = source;
  });
  notices.set(image, notice);
  (image.closest('button') ?? image).after(notice);
}

function open({
  dialog = make('dialog'),
  load,
  preview,
  description = 'Image preview',
  download,
  fullSize = true,
}: ViewerOptions): HTMLDialogElement {
  let run = 0;
  let waiting = false;
  const image = make('img', { alt: description });
  const status = make('p', { role: 'status' });
  const retry = button('Retry', start);
  const actions = make('div', { className: 'image-viewer-actions' });
  if (fullSize) {
    const size = button('Full size', () => {
      size.textContent = dialog.classList.toggle('zoomed') ? 'Fit image' : 'Full size';
    });
    actions.append(size);
  }
  if (download)
    actions.append(
      button('Download', async () => {
        try {
          await download();
        } catch (error) {
          say((error as Error).message, !retry.hidden);
        }
      }),
    );
  const close = button('×', () => dialog.close());
  close.ariaLabel = 'Close';
  actions.append(close);

  image.addEventListener('load', () => {
    // The preview has come while the full image is still on its way.
    if (waiting) return;
    image.dataset['imageReady'] = 'yes';
    status.hidden = true;
    retry.hidden = true;
  });
  image.addEventListener('error', () => {
    if (!waiting) say('Could not load this image.', true);
  });
  dialog.addEventListener('close', () => {
    run++;
    dialog.remove();
  });

  dialog.classList.add('image-viewer');
  dialog.ariaLabel = description;
  dialog.append(actions, image, status, retry);
  if (!dialog.isConnected) document.body.append(dialog);
  if (preview) image.src = preview;
  dialog.showModal();
  start();
  return dialog;

  async function start(): Promise<void> {
    const mine = ++run;
    say(load && image.hasAttribute('src') ? 'Loading full image…' : 'Loading image…');
    waiting = true;
    try {
      const address = await (load ? load() : preview);
      if (mine !== run) return;
      if (!address) throw new Error('Image is unavailable.');
      waiting = false;
      image.src = address;
    } catch (error) {
      if (mine !== run) return;
      waiting = false;
      say(`Could not open this image. ${(error as Error).message}`, true);
    }
  }
  function say(text: string, again = false): void {
    status.textContent = text;
    status.hidden = false;
    retry.hidden = !again;
  }
}

function button(label: string, act: () => unknown): HTMLButtonElement {
  return make('button', { type: 'button', className: 'small', onclick: act }, label);
}
