// The images of a section: one of them, its cover, stands in its header.

import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, openDialog, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import type { Section } from '../../table.ts';
import { mutateSection } from '../state/mutate-part.ts';
import { isLocked, place, table } from '../state/tables.ts';
import { addButton } from './image-cell.ts';
import { removeImage, takesImages } from './image-upload.ts';
import { enlarge, smallImage } from './image-views.ts';

/**
 * An empty `coverImage` counts as none and gives way to the first image. A section without images
 * has no cover.
 */
const coverOf = ({ coverImage, images = [] }: Section): string | undefined => coverImage || images[0];
const sectionOf = (id: string | undefined): Section | undefined => table().sections?.find((each) => each.id === id);

/**
 * `cover` holds the key of the last drawing, made of the section's id and the image, and not the
 * image alone.
 */
type Drawn = { cover?: string; readonly picture: HTMLElement; readonly manage: HTMLButtonElement };
const headers = new WeakMap<HTMLElement, Drawn>();

/** Adds the cover and the button for images to a section's header. `name` is where the section's name stands. */
export function drawSectionImages(line: HTMLElement, name: HTMLElement, id: string): void {
  const section = sectionOf(id);
  let drawn = headers.get(line);
  // Without the section or the means to ask the team, the header loses its picture and button. The
  // entry goes too, so that a later call makes them again.
  if (!section || !place?.askTeam) {
    drawn?.picture.remove();
    drawn?.manage.remove();
    headers.delete(line);
    return;
  }
  // The elements are made when the line has no entry yet. Later calls find them in `headers` and
  // change just what differs.
  if (!drawn) {
    drawn = { picture: make('span', { className: 'table-section-thumbnail' }), manage: manageButton(line) };
    headers.set(line, drawn);
    name.before(drawn.picture);
    // The line must already have a child element, because the button goes into the first one.
    line.firstElementChild!.append(drawn.manage);
    // Lets a script focus the line without making it a stop for the Tab key.
    line.tabIndex = -1;
    line.addEventListener('pointerdown', ({ target }) => {
      // Buttons and inputs keep the focus that a press gives them. Elsewhere the line takes it,
      // without scrolling the page.
      if (!(target as Element).closest('button, input')) line.focus({ preventScroll: true });
    });
    takesImages(
      line,
      () => {
        // Looks the section up by the line's current `data-section` each time, so images go to the
        // section that the line stands for then. An unknown id gives undefined instead of a
        // holder.
        const section = sectionOf(line.dataset['section']);
        return section && { section };
      },
      isLocked,
    );
  }
  // The labels and the lock are set at each call, before the comparison of covers, so that a new
  // name or lock shows even when the cover is the same.
  line.ariaLabel = `Section ${isolated(section.name)}`;
  const cover = coverOf(section);
  const { manage, picture } = drawn;
  manage.disabled = isLocked();
  manage.title = manage.ariaLabel = `${cover ? 'Manage images for' : 'Add images to'} ${isolated(section.name)}`;
  line.classList.toggle('table-section-has-image', !!cover);
  // Section "s1" with cover "a" gives "s1 a", and without a cover "s1 undefined". Both differ from
  // the unset key of a new header, so its first call always gets past the comparison.
  const key = `${id} ${cover}`;
  if (drawn.cover === key) return;
  drawn.cover = key;
  picture.replaceChildren();
  // The old picture is already gone here, so a section that lost its cover ends with an empty
  // place.
  if (!cover) return;
  const image = smallImage({ section }, cover, `${isolated(section.name)} cover`);
  image.classList.add('table-section-image-small');
  image.addEventListener('click', (event) => {
    // Keeps the click from reaching listeners on the header around the picture.
    event.stopPropagation();
    enlarge({ section }, cover);
  });
  picture.append(image);
}

function manageButton(line: HTMLElement): HTMLButtonElement {
  // The id is read at the press, not when the button is made, so it follows the line.
  return signButton('image', 'Images', () => manageImages(line.dataset['section']!), {
    className: 'tiny table-section-images-button',
  });
}

/**
 * The section, its cover and the lock are read once, when the dialog opens. It does not redraw
 * itself, which is why a stored change closes it.
 */
function manageImages(id: string): void {
  const section = sectionOf(id);
  if (!section) return;
  const holder = { section };
  const cover = coverOf(section);
  const isStill = isLocked();
  // `dialog` is assigned further down. This runs after a change is stored, when it has its value.
  const leave = (): void => dialog.close();
  /** Closes the dialog once the change is stored. */
  const change = (label: string, title: string, store: () => Promise<boolean>): HTMLButtonElement =>
    button(
      label,
      async () => {
        // If `store` gives false, the dialog stays open and the choice can be made again.
        if (await store()) leave();
      },
      { className: 'small', title, disabled: isStill },
    );
  const setCover = (image: string): Promise<boolean> =>
    mutateSection(id, (section) => void (section.coverImage = image));
  const option = (image: string): HTMLElement => {
    const open = button([smallImage(holder, image)], () => enlarge(holder, image), {
      className: 'table-section-image-option',
    });
    open.title = open.ariaLabel = 'Enlarge section image';
    // Compares with the cover in effect, so the first image is marked "Cover" when none was
    // chosen.
    const isCover = image === cover;
    const use = change(isCover ? 'Cover' : 'Use as cover', 'Use image as section cover', () => setCover(image));
    use.classList.toggle('active', isCover);
    const remove = change('Remove', 'Remove section image', () => removeImage(holder, image));
    remove.classList.add('bare');
    return make('div', {}, open, make('span', {}, use, remove));
  };
  const dialog = openDialog(
    `Images for ${isolated(section.name)}`,
    make(
      'div',
      { className: 'table-section-image-list' },
      ...(section.images ?? []).map(option),
      addButton(holder, 'Add section images', isStill, leave),
    ),
    make(
      'p',
      {},
      'Paste images here or use + to upload. Up to six images; the chosen cover stays in the section header.',
    ),
    make('footer', {}, cancelButton('Close')),
  );
  dialog.classList.add('table-section-images');
  // Images can also be given to the dialog itself. Here the lock is passed as a function, unlike
  // the fixed `isStill` of the buttons.
  takesImages(dialog, () => holder, isLocked, leave);
}
