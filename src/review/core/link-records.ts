// The links that this computer has published, encrypted in the profile. Their addresses are kept nowhere else.

import { readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import pLimit from 'p-limit';
import { replaceFile } from '../../core/json-file.ts';
import { fields, isText, textsIn } from '../../model/reading.ts';
import type { Secrets } from '../../platform/host.ts';

export type LinkRecord = {
  readonly url: string | null;
  readonly sourceIds: readonly string[];
  readonly groupIds: readonly string[];
};

/** Earlier versions wrote the address alone. */
function readRecord(value: unknown): LinkRecord {
  const { url, sourceIds, groupIds } = fields(isText(value) ? { url: value } : value);
  return { url: isText(url) ? url : null, sourceIds: textsIn(sourceIds), groupIds: textsIn(groupIds) };
}

export function linkRecords(profile: string, secrets: Secrets) {
  const path = join(profile, 'review-links.enc');
  const inTurn = pLimit(1);

  /** Undefined if there is something that can't be read. */
  async function read(): Promise<Map<string, LinkRecord> | undefined> {
    const bytes = await readFile(path).catch((error: NodeJS.ErrnoException) =>
      error.code === 'ENOENT' ? null : undefined,
    );
    if (bytes === null) return new Map();
    try {
      const known = JSON.parse(await secrets.decrypt(bytes!));
      return new Map(Object.entries(fields(known)).map(([id, value]) => [id, readRecord(value)]));
    } catch {
      return undefined;
    }
  }

  async function write(change: (records: Map<string, LinkRecord>) => void): Promise<void> {
    if (!(await secrets.available())) return;
    const records = await read();
    // Another key may read it one day; written over, its links would be lost for good.
    if (!records) await rename(path, `${path}.${Date.now()}.unreadable`);
    const next = records ?? new Map<string, LinkRecord>();
    change(next);
    await replaceFile(path, await secrets.encrypt(JSON.stringify(Object.fromEntries(next))), 0o600);
  }

  return {
    all: async (): Promise<ReadonlyMap<string, LinkRecord>> => (await read()) ?? new Map(),
    /** One change at a time, or the later one would undo the earlier. */
    change: (change: (records: Map<string, LinkRecord>) => void): Promise<void> => inTurn(() => write(change)),
  };
}
