// The file that shows, as large as there is room, in its own proportions.

import type { PDFDocumentProxy } from 'pdfjs-dist';
import { closeIfHuge, lacksPicture, noPicture } from '../../../media/page/no-picture.ts';
import { openPdf } from '../../../media/page/pdf-renderer.ts';
import type { Point, Size } from '../../../model/scene.ts';
import { announcement } from '../../../page/announcement.ts';
import { byId, closePlayer, make } from '../../../page/elements.ts';
import { showPages } from './pdf-pages.ts';
import { file, fileShown, mediumOf, review, shown, stillOf } from './review.ts';

/** What drawings lie on: the picture, the video or the first page. Nothing on a note, and while a file isn't there. */
export let surface: HTMLElement | undefined;
export const surfaceChanged = announcement();
export let video: HTMLVideoElement | undefined;
/** Drawings know no pages, so only a PDF of one page takes them. */
export let canDraw = false;

let size: Size | undefined;
let reading: Promise<PDFDocumentProxy> | undefined;

function arrange(): void {
  const picture = byId('picture');
  const stage = byId('stage');
  const { paddingLeft, paddingTop } = getComputedStyle(stage);
  const width = stage.clientWidth - 2 * Number.parseFloat(paddingLeft);
  const isNarrow = innerWidth < 700 || (innerWidth < 900 && innerHeight >= 560);
  const margins = outerHeight(picture) - picture.offsetHeight;
  const others = [...stage.children].reduce((sum, part) => sum + (part === picture ? margins : outerHeight(part)), 0);
  const most = isNarrow
    ? innerHeight * (document.body.dataset['view'] === 'write' ? 0.32 : 0.42)
    : stage.clientHeight - Number.parseFloat(paddingTop) - others;
  // A note is a sheet of paper, not a wall.
  const whole = file().type === 'note' ? { w: Math.min(560, width), h: Math.min(420, most) } : { w: width, h: most };
  const isLarge = byId('medium').classList.contains('large');
  const { w, h } = isLarge ? { w: width, h: most } : (size ?? whole);
  const scale = size ? Math.min(width / w, Math.max(80, most) / h) : 1;
  picture.style.width = `${Math.floor(w * scale)}px`;
  picture.style.height = `${Math.floor(h * scale)}px`;
  stage.style.setProperty('--picture-width', isNarrow ? '100%' : picture.style.width);
}

function outerHeight(part: Element): number {
  const { marginTop, marginBottom } = getComputedStyle(part);
  return part.getBoundingClientRect().height + Number.parseFloat(marginTop) + Number.parseFloat(marginBottom);
}

function take(element: HTMLElement, known: Size | undefined, mayDraw = true): void {
  size = known;
  surface = element;
  canDraw = mayDraw;
  arrange();
  surfaceChanged.tell();
}

function fail(sentence: string): void {
  byId('medium').replaceChildren(make('p', { className: 'failure', role: 'alert' }, sentence));
}

/** A picture lies on a plate of its own size, which may be larger than the room for it. */
function showImage(image: HTMLImageElement): void {
  const plate = make('div', { className: 'plate' }, image);
  byId('medium').replaceChildren(plate);
  image.alt = file().name;
  // Another file may show by the time that it has come.
  const ready = (): void => {
    if (plate.isConnected) take(plate, { w: image.naturalWidth || 1, h: image.naturalHeight || 1 });
  };
  if (image.complete && image.naturalWidth) ready();
  else image.addEventListener('load', ready);
  image.addEventListener('error', () => plate.isConnected && fail('This picture can’t be shown here.'));
  plate.addEventListener('click', ({ clientX, clientY }) => {
    if (!document.body.classList.contains('drawing')) enlarge(plate, image, { x: clientX, y: clientY });
  });
}

/** Shows a picture pixel by pixel around the point that was clicked, or whole again. */
function enlarge(plate: HTMLElement, image: HTMLImageElement, at: Point): void {
  const medium = byId('medium');
  const isLarge = medium.classList.toggle('large');
  const { left, top, width, height } = plate.getBoundingClientRect();
  const [x, y] = [(at.x - left) / width, (at.y - top) / height];
  // Twice as large at least, or nobody would see why it can be clicked.
  const size = Math.max(image.naturalWidth / devicePixelRatio, 2 * width);
  plate.style.width = isLarge ? `${size}px` : '';
  plate.style.height = isLarge ? `${(size * height) / width}px` : '';
  arrange();
  const box = medium.getBoundingClientRect();
  medium.scrollTo(x * plate.offsetWidth - (at.x - box.left), y * plate.offsetHeight - (at.y - box.top));
  surfaceChanged.tell();
}

function showVideo(player: HTMLVideoElement): void {
  video = player;
  player.ariaLabel = file().name;
  const ready = (): void => {
    if (player !== video) return;
    take(byId('medium'), { w: player.videoWidth || 16, h: player.videoHeight || 9 });
    // Its sound plays all the same.
    if (lacksPicture(player)) byId('medium').append(make('p', { className: 'failure', role: 'alert' }, noPicture));
  };
  // A player that hasn't moved yet would go on showing its small picture.
  const showFrame = (): void => {
    const { paused, currentTime } = player;
    if (paused) player.currentTime = currentTime;
  };
  if (player.readyState) ready();
  else player.addEventListener('loadedmetadata', ready);
  if (player.readyState > 1) showFrame();
  else player.addEventListener('loadeddata', showFrame, { once: true });
  player.addEventListener('error', () => player === video && fail('This video can’t be played here.'));
  closeIfHuge(player);
}

async function showPdf(): Promise<void> {
  const at = shown;
  const pages = make('div', { className: 'pages', tabIndex: 0, ariaLabel: file().name });
  byId('medium').replaceChildren(pages);
  reading = openPdf(mediumOf(at), '/assets/renderer/');
  const document = await reading;
  const { first, size } = await showPages(document, pages);
  const isOne = document.numPages === 1;
  if (pages.isConnected) take(first, isOne ? size : undefined, isOne);
}

/** The first file is on its way before any script runs. */
function first<Element extends HTMLElement>(tag: string): Element | undefined {
  const known = shown === 0 ? byId('first').querySelector<Element>(tag) : undefined;
  return known ?? undefined;
}

function draw(): void {
  const { type, name, note = '' } = file();
  const medium = byId('medium');
  const last = video;
  video = surface = size = undefined;
  canDraw = false;
  void reading?.then((document) => document.destroy()).catch(() => {});
  reading = undefined;
  document.body.dataset['type'] = type;
  medium.classList.remove('large');
  byId('file-name').textContent = name;
  byId('file-place').textContent = `${shown + 1} / ${review.files.length}`;
  surfaceChanged.tell();
  if (type === 'image') {
    const image = first<HTMLImageElement>('img') ?? make('img', { src: mediumOf(shown) });
    showImage(image);
  } else if (type === 'video') {
    const poster = file().hasStill ? stillOf(shown) : '';
    const player =
      first<HTMLVideoElement>('video') ??
      make('video', { src: mediumOf(shown), poster, preload: 'auto', playsInline: true });
    medium.replaceChildren(player);
    showVideo(player);
  } else if (type === 'pdf')
    void showPdf().catch(({ message }: Error) => fail(`This PDF can’t be shown here. ${message}`));
  else medium.replaceChildren(make('p', { className: 'note', dir: 'auto', tabIndex: 0 }, note));
  // One that still loads would keep the line from the next.
  if (last) closePlayer(last);
  arrange();
}

export function installStage(): void {
  fileShown.hear(draw);
  new ResizeObserver(arrange).observe(byId('stage'));
  new MutationObserver(arrange).observe(document.body, { attributeFilter: ['class', 'data-view'] });
}
