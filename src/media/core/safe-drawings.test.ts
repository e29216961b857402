import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { type Sight, safeDrawings, shownOf } from './safe-drawings.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('a drawing that takes long shows as a still, and is drawn once', async () => {
  const path = join(folder, 'stair.svg');
  writeFileSync(path, '<svg><use href="#a"/></svg>');
  // Up to 500 a drawing is framed as it is, above that it becomes a still. Above 2000 the second
  // try, in a frame, is left out, hence one try for 9000 and two for 900.
  const efforts: Record<string, number> = { quick: 40, slow: 900, heavy: 9000 };
  const seen = [];
  for (const [name, effort] of Object.entries(efforts)) {
    const marks = join(folder, name);
    let drawn = 0;
    const drawings = {
      async try() {
        drawn++;
        return { w: 90, h: 60, effort };
      },
      still: async () => Buffer.from('PNG'),
    };
    // The second time is after a restart.
    for (let start = 0; start < 2; start++) {
      // A new instance has an empty map, so the second round can only answer from the marks on
      // disk.
      const sight = await safeDrawings(marks, drawings)(path);
      const shown = String(await shownOf(path, sight as Exclude<Sight, string>));
      seen.push([name, drawn, /data:([\w/+]+)/.exec(shown)?.[1]]);
    }
  }
  expect(seen).toEqual([
    ['quick', 2, 'image/svg+xml'],
    ['quick', 2, 'image/svg+xml'],
    ['slow', 2, 'image/png'],
    ['slow', 2, 'image/png'],
    ['heavy', 1, 'image/png'],
    ['heavy', 1, 'image/png'],
  ]);
});

test('however plain it is, only a drawing of a few lines without words is shown untried', async () => {
  const tried: string[] = [];
  // push returns the new length, so this counts the tries and also gives an effort far below every
  // limit.
  const draw = async () => ({ w: 90, h: 60, effort: tried.push('once') });
  const sightOf = safeDrawings(join(folder, 'plain'), { try: draw, still: async () => undefined });
  // With a stroke the limit is 4096 signs: 100 curves take 400, 2000 take 8000.
  for (const curves of [100, 2000]) {
    const path = join(folder, `${curves}.svg`);
    writeFileSync(path, `<svg><path stroke-width="400" d="M0 0${'T9 9'.repeat(curves)}"/></svg>`);
    expect([await sightOf(path), tried.length]).toEqual(['whole', curves > 1000 ? 1 : 0]);
  }
  const words = join(folder, 'words.svg');
  writeFileSync(words, `<svg><text textLength="9">${'g'.repeat(100)}</text></svg>`);
  expect([await sightOf(words), tried.length]).toEqual(['whole', 2]);
});

test('a drawing that moves stands still only if its pictures take too long', async () => {
  const sights = [];
  for (const [name, perPicture] of Object.entries({ spinner: 1, mandala: 40 })) {
    const path = join(folder, `${name}.svg`);
    // The name makes the contents differ. Otherwise both would share one mark, and the second
    // would get the first one's answer.
    writeFileSync(path, `<svg><g><animateTransform/></g><!--${name}--></svg>`);
    // Ten pictures of the mandala cost 500 and one costs 140, so each further one takes 360 / 9 =
    // 40, above the 8 allowed. The spinner's take 1.
    const draw = async (_: Uint8Array, _type: string, _effort: unknown, times = 1) => ({
      ...{ w: 90, h: 60, effort: 100 + perPicture * times },
    });
    sights.push(await safeDrawings(join(folder, 'moving'), { try: draw, still: async () => undefined })(path));
  }
  expect(sights).toEqual(['whole', { w: 90, h: 60 }]);
});
