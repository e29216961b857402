// Has the core bring files, and puts them onto the board as one step. Where anybody has changed the board meanwhile, the
// files wait here for the next try, which needs no other download.

import pLimit from 'p-limit';
import { sentence } from '../../../bridge/bridge.ts';
import { centerPoint } from '../../../canvas/page/board/camera.ts';
import { assets, boardLeaves, scene } from '../../../canvas/page/board/scene.ts';
import { admission, dimensions, lanes } from '../../../canvas/page/commands/import.ts';
import { bounds } from '../../../model/layout.ts';
import type { Point, Scene, Size } from '../../../model/scene.ts';
import { uid } from '../../../page/ids.ts';
import { call } from '../../../page/results.ts';
import type { ImportedFile, ImportResult } from '../../imported.ts';
import { boxesOf } from '../../plan/free-place.ts';
import { placeImported } from '../../plan/placement.ts';
import type { Action, Plan } from '../../plan/plan.ts';

type Brought = { key: string; since: number; result: ImportResult; prepared?: Awaited<ReturnType<typeof prepared>> };
let waiting: Brought | undefined;
boardLeaves.hear(() => (waiting = undefined));

/** Both fail with the sentence once the board has changed since the plan was begun. */
type Board = {
  requireSame(sentence: string): void;
  /** Puts a board that was worked out in its place. */
  replace(next: Scene, sentence: string): Promise<void>;
};

/** Answers what came of it, for the model and in short for the user, what is left of the plan, and when all this began. */
export async function placeImports(
  plan: Plan,
  { requireSame, replace }: Board,
): Promise<{ outcome: string; notice: string; actions: readonly Action[]; since: number }> {
  const imports = plan.actions.filter(({ kind }) => kind === 'import-media');
  const ids = [...new Set(imports.flatMap(({ importIds }) => importIds as string[]))];
  const { excludedImportIds: excluded = [], reviewSources = [], acquisitionPolicy: policy = null } = plan;
  const asked = { ids, excluded, reviewSources, policy };
  const key = JSON.stringify(asked);
  const brought: Brought =
    waiting?.key === key
      ? waiting
      : { key, since: performance.now(), result: await call(board.ai('import-media', asked)) };
  waiting = brought;
  requireSame('The board changed while downloading. Files remain staged for recovery.');

  const changed = 'Board changed during media preparation. Downloads remain staged.';
  const { result, sizes } = (brought.prepared ??= await prepared(brought.result));
  requireSame(changed);
  const placed = placeImported(scene, plan.actions, result, { uid, origin: besideAll() ?? centerPoint(), sizes });
  await replace(placed.scene, changed);
  waiting = undefined;
  return { ...placed, since: brought.since };
}

/** What can't be shown stands on the board as a file; what a shared board can't take doesn't come at all. */
async function prepared(brought: ImportResult): Promise<{ result: ImportResult; sizes: Map<string, Size> }> {
  const sizes = new Map<string, Size>();
  const failures = [...brought.failures];
  const inLane = pLimit(lanes);
  const admit = admission(brought.files.map(({ asset }) => asset));
  const admitted = await Promise.all(
    brought.files.map((file) =>
      inLane(async (): Promise<ImportedFile | []> => {
        const { asset, source } = file;
        const fail = (error: string) => failures.push({ name: asset.name, source, error });
        try {
          await admit(asset);
        } catch (error) {
          fail(sentence(error));
          return [];
        }
        assets.set(asset.id, asset);
        try {
          sizes.set(asset.id, asset.size ?? (await dimensions(asset)));
        } catch (error) {
          fail(`Downloaded original; preview unavailable: ${sentence(error)}`);
          assets.set(asset.id, { ...asset, type: 'file' });
        }
        return file;
      }),
    ),
  );
  return { result: { ...brought, files: admitted.flat(), failures }, sizes };
}

/** Right of all there is, at its top; nothing on an empty board. */
function besideAll(): Point | undefined {
  const boxes = boxesOf(scene);
  if (!boxes.length) return undefined;
  const { x, y, w } = bounds(boxes);
  return { x: x + w + 160, y };
}
