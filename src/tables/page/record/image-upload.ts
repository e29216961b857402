// Adds images to a field of a record or to a section: from files, the clipboard or what is dropped. Each is sent by itself;
// those that arrived are attached together, also when a later one fails.

import { dataUrl } from '../../../page/data-url.ts';
import { hearDrag } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { holds } from '../../field-types.ts';
import { type Column, linkedIds, type Row, type Section } from '../../table.ts';
import { imageBytes } from '../../validation/sizes.ts';
import { mutateRecord, mutateSection } from '../state/mutate-part.ts';
import { flush, state, table, place as tables } from '../state/tables.ts';
import { ask } from './images.ts';

/**
 * Either a field of a record or a section. The code tells them apart by whether `section` or `row`
 * is there, so a new kind of holder must have neither, and needs its own branch wherever that is
 * tested.
 */
export type ImageHolder = { readonly row: Row; readonly column: Column } | { readonly section: Section };

export const imageTypes = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];
const mostOf = (holder: ImageHolder): number => ('section' in holder ? 6 : 30);

export const placeOf = (holder: ImageHolder) => ({
  tableId: table().id,
  ...('section' in holder ? { sectionId: holder.section.id } : { recordId: holder.row.id }),
});

/** The ids of the images that are there now. */
export function imagesOf(holder: ImageHolder): readonly string[] {
  // Looked up by id in the table as it is now, because the holder may carry an older row or
  // section. One that is gone has no images.
  if ('section' in holder) return table().sections?.find(({ id }) => id === holder.section.id)?.images ?? [];
  const row = table().rows.find(({ id }) => id === holder.row.id);
  return row ? linkedIds(row, holder.column) : [];
}

/** For later: whether this table is still the one that is open, perhaps again. */
export function tableStays(): () => boolean {
  // Take this before the first `await`; taken later, it would accept a table that was switched to
  // in the meantime.
  const now = (): string => `${tables?.key}:${state?.tableId}`;
  const began = now();
  return () => now() === began;
}

/** Answers whether all of them are there. */
export async function addImages(holder: ImageHolder, files: readonly File[]): Promise<boolean> {
  if (!files.length) return false;
  const most = mostOf(holder);
  // The whole batch is refused before anything is sent. With 28 images in a field, 3 more make 31,
  // over the limit of 30, so none of them is uploaded.
  if (imagesOf(holder).length + files.length > most) throw new Error(`Use at most ${most} images here.`);
  if (files.some(({ size, type }) => size > imageBytes || !imageTypes.includes(type)))
    throw new Error('Choose PNG, JPEG, WebP or GIF images up to 10 MiB.');
  const isHere = tableStays();
  // Worked out once, before the uploads, because `placeOf` reads the open table. If the user
  // switched tables halfway, later files would be sent to the wrong one.
  const place = placeOf(holder);
  const column = 'column' in holder ? { columnId: holder.column.id } : {};
  const added: string[] = [];
  // Kept instead of thrown at once, so that the images which did arrive can be attached first.
  let failure: unknown;
  try {
    for (const file of files) {
      // The bytes travel as base64 without the head of the data URL: "data:image/png;base64,AAAA"
      // is sent as "AAAA".
      const sent = await ask('tables-photo-upload', {
        ...{ ...place, ...column, name: file.name },
        bytes: (await dataUrl(file)).replace(/^[^,]*,/, ''),
      });
      // Ends the loop, so the remaining files aren't sent. Nothing is attached either, unless the
      // user is back at the table by the time of the check below.
      if (!isHere()) throw new Error('The board or table changed. Return to it to attach these images.');
      if (sent) added.push(sent.id);
    }
  } catch (error) {
    failure = error;
  }
  // Attaching comes before the failure is reported. If the second of three files fails, the first
  // is attached, the third is never sent, and the caller still gets the error. Should attaching
  // fail too, that message takes the place of the first.
  if (added.length && isHere() && !(await attachImages(holder, added)))
    throw new Error('Images uploaded; the table change is retained for Retry.');
  if (failure) throw failure;
  return true;
}

/** Lets the user choose a file. Answers whether one was added. */
export async function chooseImage(holder: ImageHolder & { column: Column }): Promise<boolean> {
  // Taken before `flush`, so a switch during that wait is noticed as well.
  const isHere = tableStays();
  await flush();
  const sent = await ask('tables-photo-upload', { ...placeOf(holder), columnId: holder.column.id });
  // No answer means that there is nothing to attach, which isn't an error.
  if (!sent) return false;
  if (!isHere())
    throw new Error('The board or table changed. Reopen this record and choose the photo again to attach it.');
  if (!(await attachImages(holder, [sent.id]))) return false;
  toast(holder.column.imageAttachments ? 'Image saved.' : 'Completion photo saved.');
  return true;
}

function attachImages(holder: ImageHolder, added: readonly string[]): Promise<boolean> {
  if ('row' in holder)
    return mutateRecord(holder.row.id, (row, { columns }) => {
      // The column is looked up again in the table being changed: it may have been deleted, or
      // given a type that doesn't hold pictures, during the upload.
      const column = columns.find(({ id, type }) => id === holder.column.id && holds(type) === 'pictures');
      if (!column) throw new Error('Image field or record no longer exists.');
      // The set keeps the order and drops repeats: a, b with b, c added becomes a, b, c.
      row.values[column.id] = [...new Set([...linkedIds(row, column), ...added])];
    });
  const add = (section: Section): void => {
    section.images = [...new Set([...(section.images ?? []), ...added])];
    // A cover that was chosen stays. Without one, the first image of the whole list is taken,
    // which needn't be one of the new ones.
    section.coverImage ||= section.images[0]!;
  };
  return mutateSection(holder.section.id, add, 'Section no longer exists.');
}

export function removeImage(holder: ImageHolder, image: string): Promise<boolean> {
  if ('row' in holder)
    return mutateRecord(holder.row.id, (row) => {
      row.values[holder.column.id] = linkedIds(row, holder.column).filter((id) => id !== image);
    });
  return mutateSection(holder.section.id, (section) => {
    section.images = section.images?.filter((id) => id !== image) ?? [];
    // Runs after the image is out of the list, so the cover can't fall back to the one just
    // removed. With a and b and the cover a, removing a makes b the cover; removing the last image
    // leaves it empty.
    if (section.coverImage === image) section.coverImage = section.images[0] ?? '';
  });
}

/** Images that are pasted or dropped there. `added` runs once they are stored. */
export function takesImages(
  element: HTMLElement,
  holder: () => ImageHolder | undefined,
  isStill: () => boolean,
  added = (): void => {},
): void {
  const add = run(async (files: readonly File[]) => {
    const target = holder();
    if (!target) return;
    // Reached by a paste into a locked place, which deserves an answer. A drop there is stopped
    // earlier, without a message.
    if (isStill()) throw new Error('You cannot add images here.');
    if (await addImages(target, files)) added();
  });
  element.addEventListener('paste', (event) => {
    const files = [...(event.clipboardData?.files ?? [])];
    // Without files the event is left alone, so text is pasted as usual.
    if (!files.length || !holder()) return;
    event.preventDefault();
    event.stopPropagation();
    void add(files);
  });
  const mark = (isOver: boolean): unknown => element.classList.toggle('table-image-drop', isOver);
  hearDrag(element, (event) => {
    // During a drag the browser tells only the types, not the files themselves, so this is all
    // that can be tested. Preventing the default is what allows a drop here.
    if (!event.dataTransfer?.types.includes('Files') || !holder()) return;
    event.preventDefault();
    event.stopPropagation();
    mark(!isStill());
  });
  element.addEventListener('dragleave', ({ relatedTarget }) => {
    // This event also fires when the pointer moves onto a child. The mark goes only when the
    // pointer leaves the element itself, or the window, where there is no related target.
    if (!element.contains(relatedTarget as Node)) mark(false);
  });
  element.addEventListener('drop', (event) => {
    if (!event.dataTransfer?.types.includes('Files') || !holder()) return;
    // Done for a locked place too, or the browser would open the dropped file in place of the
    // page.
    event.preventDefault();
    event.stopPropagation();
    mark(false);
    if (!isStill()) void add([...event.dataTransfer.files]);
  });
}
