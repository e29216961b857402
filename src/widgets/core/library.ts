// The user's own widgets, kept in one file of the profile. Their code is checked when it is saved and again when
// it is used, not when the list is read: one damaged widget must not take the others with it.

import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import pLimit from 'p-limit';
import { onDrivesOf } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { writeMetadata } from '../../core/json-file.ts';
import type { LibraryWidget } from '../requests.ts';
import { nameLimit, validate } from '../widget.ts';

/**
 * Holds for reading and saving alike: a list of 99 takes one more widget, a list of 100 refuses.
 */
const most = 100;

export type WidgetLibrary = {
  list(): Promise<LibraryWidget[]>;
  save(widget: { name?: unknown; group?: unknown; code?: unknown }): Promise<true>;
  organize(order: unknown): Promise<true>;
  delete(id: unknown): Promise<true>;
};

/**
 * The queue belongs to this one object. Two libraries made for the same file would not wait for
 * each other.
 */
export function widgetLibrary(file: string): WidgetLibrary {
  const inTurn = pLimit(1);
  /** Reads, changes and writes in one go: of two changes at a time, one would be lost. */
  const change = (next: (widgets: LibraryWidget[]) => LibraryWidget[]): Promise<true> =>
    inTurn(async () => {
      // If reading fails or the change throws, the write is never reached and the file stays as it
      // was.
      const widgets = next(await list());
      await writeMetadata(file, widgets).catch((error) => Promise.reject(fileFailure(error, 'store your widgets')));
      return true as const;
    });

  async function list(): Promise<LibraryWidget[]> {
    try {
      const stored: unknown = JSON.parse(await onDrivesOf([file], () => readFile(file, 'utf8')));
      return Array.isArray(stored) ? stored.slice(0, most).filter(isWidget) : [];
    } catch (error) {
      // No file yet means an empty library. Other failures must throw: an empty list returned here
      // would be written over the stored widgets by the next change.
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
      throw new Error('Widget library could not be read.', { cause: error });
    }
  }

  return {
    list,
    async save({ name, group, code }) {
      // Built before the change is queued, so code that validate refuses fails without the file
      // being read.
      const widget = {
        id: randomUUID(),
        name: short(name) || 'Widget',
        group: short(group),
        code: validate(code),
      };
      return change((widgets) => {
        if (widgets.length >= most) throw new Error('Your widget library is full (100 widgets).');
        return [...widgets, widget];
      });
    },
    async organize(order) {
      // Object turns null into an empty object, so a bad entry fails the checks below and not
      // while it is taken apart.
      const places = Array.isArray(order)
        ? order.map((place) => Object(place) as { id?: unknown; group?: unknown })
        : [];
      return change((widgets) => {
        // Equal length, distinct ids and, below, a stored widget for each id together prove that
        // the order is a permutation. For widgets a and b, the order a, a has the right length but
        // one distinct id, and is refused.
        if (places.length !== widgets.length || new Set(places.map(({ id }) => id)).size !== widgets.length)
          throw new Error('Library changed. Reopen My widgets and try again.');
        return places.map(({ id, group }) => {
          const widget = widgets.find((other) => other.id === id);
          if (!widget || typeof group !== 'string' || group.length > nameLimit)
            throw new Error('Invalid library organization.');
          // Only the group comes from the request; name and code stay as stored.
          return { ...widget, group: group.trim() };
        });
      });
    },
    // An id that isn't there leaves the list as it was and still answers true.
    delete: (id) => change((widgets) => widgets.filter((widget) => widget.id !== id)),
  };
}

const short = (text: unknown): string =>
  String(text ?? '')
    .trim()
    .slice(0, nameLimit);

function isWidget(value: unknown): value is LibraryWidget {
  const { id, name, group } = Object(value) as Partial<Record<string, unknown>>;
  return typeof id === 'string' && typeof name === 'string' && typeof group === 'string';
}
