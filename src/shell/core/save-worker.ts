// A thread for one job on a large file: here a board is read, checked, packed and written, while the core's own
// thread stays free for the pages.

import { parentPort, workerData } from 'node:worker_threads';
import type { Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import type { EarlierSaves } from './archive-versions.ts';
import { type AssetRecord, assetRecords, registerAsset } from './assets.ts';
import { openArchive } from './open-archive.ts';
import { preserveRecovery } from './recovery.ts';
import { preserveStartup } from './recovery-startup.ts';
import { saveArchives } from './save-archive.ts';

/** JSON text in memory of its own, which can change threads without being copied. */
export type Text = Uint8Array<ArrayBuffer>;

export type SaveJob = {
  destinations: string[];
  scene: Scene | Text;
  assets: AssetRecord[];
  earlier: EarlierSaves;
};

const jobs = {
  async save({ destinations, scene, assets, earlier }: SaveJob): Promise<EarlierSaves> {
    const records = new Map(assets.map((asset) => [asset.id, asset]));
    const board = scene instanceof Uint8Array ? (parse(scene) as Scene) : scene;
    await saveArchives(destinations, board, (id) => records.get(id), earlier);
    return earlier;
  },
  /** Answers the text again, which its sender no longer has. */
  async check(scene: Text): Promise<Text> {
    validateScene(parse(scene));
    return scene;
  },
  async open(source: string, cacheDir: string): Promise<{ scene: Text; assets: AssetRecord[] }> {
    const scene = await openArchive(source, cacheDir, registerAsset);
    return { scene: new TextEncoder().encode(JSON.stringify(scene)), assets: [...assetRecords()] };
  },
  preserveStartup,
  preserveRecovery,
};
export type Jobs = typeof jobs;

export type JobAnswer = { ok: true; value: unknown } | { ok: false; error: string };

const parse = (text: Text): unknown => JSON.parse(Buffer.from(text.buffer, text.byteOffset, text.length).toString());

async function run(): Promise<void> {
  const { job, args } = workerData as { job: keyof Jobs; args: never[] };
  try {
    const value = await (jobs[job] as (...args: never[]) => Promise<unknown>)(...args);
    const text = value instanceof Uint8Array ? value : (value as { scene?: Text } | null)?.scene;
    parentPort?.postMessage({ ok: true, value } satisfies JobAnswer, text ? [text.buffer as ArrayBuffer] : []);
  } catch (error) {
    parentPort?.postMessage({ ok: false, error: (error as Error).message } satisfies JobAnswer);
  }
}

void run();
