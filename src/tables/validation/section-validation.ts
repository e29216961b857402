// The sections of a table as validation reads them: a tree of limited depth, without loops.

import { isColor } from '../../model/colors.ts';
import { isolated } from '../../model/isolated.ts';
import { type Fields, isObject, isText } from '../../model/reading.ts';
import { type Section, sectionLimit, validId } from '../table.ts';
import { isFilled, isSet, refuse } from './refusal.ts';

/** The longest chain of sections within sections, the innermost included. */
const depthLimit = 32;

export function readSections(sections: unknown): Section[] {
  // Runs before the general checks, so that a fault in the images gets its own sentence instead of
  // the plain refusal of the table.
  if (Array.isArray(sections)) for (const section of sections) if (isObject(section)) checkImages(section);
  if (!Array.isArray(sections) || sections.length > sectionLimit) refuse('Table');
  const byId = new Map<string, Section>();
  for (const section of sections) {
    const read = readSection(section);
    if (!read || byId.has(read.id)) refuse('Table');
    byId.set(read.id, read);
  }
  // Needs the full map, because a parent may stand after its children in the list.
  for (const section of byId.values()) {
    let depth = 1;
    // Depth counts the section itself. In a chain of 32 the innermost takes 31 steps and ends at
    // depth 32 without a parent; in one of 33 a parent is still left at 32, which refuses.
    for (let { parentId } = section; parentId !== undefined; depth++) {
      const parent = byId.get(parentId);
      // A loop is endlessly deep.
      if (!parent || depth === depthLimit) refuse('Table');
      parentId = parent.parentId;
    }
  }
  return [...byId.values()];
}

function checkImages({ name, id, images, coverImage }: Fields): void {
  const location = `Section ${isolated(`${name || id}`)}`;
  if (images !== undefined && !isSet(images, 6, validId))
    refuse(location, 'images', 'Choose up to six uploaded section images.');
  // The check above has made sure that images, if given, is a list; without one, any cover is
  // refused.
  if (coverImage && !(images as unknown[] | undefined)?.includes(coverImage))
    refuse(location, 'coverImage', 'Choose a cover from this section’s images.');
}

function readSection(section: unknown): Section | undefined {
  if (!isObject(section)) return undefined;
  // Undefined and null count alike for description and parentId. Whether parentId names a section
  // is left to the walk in readSections.
  const { id, name, description = null, color, parentId = null, images, coverImage } = section as Partial<Section>;
  if (!validId(id) || !isFilled(name, 80) || (color && !isColor(color))) return undefined;
  if (description !== null && !isText(description, 500)) return undefined;
  // Without a chosen cover the first image serves, and an empty list drops both settings.
  return {
    id,
    name,
    ...(parentId !== null && { parentId }),
    ...(description !== null && { description }),
    ...(color && { color }),
    ...(images?.length && { images, coverImage: coverImage || images[0]! }),
  };
}
