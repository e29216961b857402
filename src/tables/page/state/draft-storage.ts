// Keeps drafts in the browser's database, which has room for them; `localStorage` would be full after a few edits of a
// large table.

import { kept } from '../../../page/storage.ts';
import { earlierKey } from './earlier-drafts.ts';
import type { DraftStorage } from './journal.ts';

const storeName = 'drafts';

let opening: Promise<IDBDatabase> | undefined;

function database(): Promise<IDBDatabase> {
  opening ??= new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open('tables', 1);
    request.onupgradeneeded = () => request.result.createObjectStore(storeName);
    request.onerror = () => reject(request.error);
    request.onsuccess = () => {
      // The browser closes it if its files go away. The next request then opens it again.
      request.result.onclose = () => (opening = undefined);
      resolve(request.result);
    };
  }).catch((error) => {
    opening = undefined;
    throw error;
  });
  return opening;
}

/** The drafts of one account for one board. */
export function draftStorage(accountId: string, boardId: string): DraftStorage {
  const scope = `${accountId} ${boardId}`;
  const earlier = `local-table-draft:${boardId}`;
  // A list comes after every text.
  const all = () => IDBKeyRange.bound([scope], [scope, []]);
  return {
    async read() {
      const store = (await database()).transaction(storeName).objectStore(storeName);
      const [keys, texts] = await Promise.all([answer(store.getAllKeys(all())), answer(store.getAll(all()))]);
      const found = new Map(keys.map((key, place) => [(key as [string, string])[1], texts[place] as string]));
      const text = found.size ? null : kept(earlier);
      return text === null ? found : found.set(earlierKey, text);
    },
    async write(changes) {
      // On the disk itself before this ends, or a power cut could still take it.
      const transaction = (await database()).transaction(storeName, 'readwrite', { durability: 'strict' });
      const store = transaction.objectStore(storeName);
      try {
        for (const [key, text] of changes) text === null ? store.delete([scope, key]) : store.put(text, [scope, key]);
      } catch (error) {
        transaction.abort();
        throw error;
      }
      await new Promise<void>((resolve, reject) => {
        transaction.oncomplete = () => resolve();
        transaction.onabort = () => reject(transaction.error);
      });
      if (changes.get(earlierKey) === null) localStorage.removeItem(earlier);
    },
  };
}

const answer = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
