/*
 * Runs the emoji routes against a live test service in which Mara adds and Ilse reads. The tests
 * share that service, so names stay taken from one to the next, and the last one uses up Mara's
 * allowance: a test that adds as Mara belongs before it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { ask } from '../../cloud/core/ask.ts';
import { sharp } from '../../media/core/decoder.ts';
import { emojiRoutes } from '../routes.ts';

let service: TestService;
let mara: TestMember;
let ilse: TestMember;
beforeAll(async () => {
  service = await startTestService();
  [mara, ilse] = [service.member('Mara'), service.member('Ilse')];
});
afterAll(() => service.stop());

/**
 * Gives a square, transparent PNG unless a height is passed, as the data URL that the add route
 * expects.
 */
async function picture(width: number, height = width): Promise<string> {
  const create = { width, height, channels: 4, background: '#0000' } as const;
  const bytes = await sharp({ create }).png().toBuffer();
  return `data:image/png;base64,${bytes.toString('base64')}`;
}
const add = (name: string, image: string) => ask(mara, emojiRoutes.add, { body: { name, image } });

test('one member adds an emoji, the others have it; a name is given once', async () => {
  const image = await picture(512);
  await add('kiln-1', image);
  expect(await ask(ilse, emojiRoutes.all, {})).toEqual({ items: [{ name: 'kiln-1' }] });
  expect(await ask(ilse, emojiRoutes.image, { name: 'kiln-1' })).toEqual({ image });
  // The picture has to differ here: the same bytes under the same name pass as a repeat.
  await expect(add('kiln-1', await picture(8))).rejects.toMatchObject({ status: 409 });
  await expect(ask(ilse, emojiRoutes.image, { name: 'none' })).rejects.toMatchObject({ status: 404 });
});

test('what is no small square PNG, or has no name that a message can carry, is refused', async () => {
  const svg = `data:image/svg+xml;base64,${Buffer.from('<svg/>').toString('base64')}`;
  const text = `data:image/png;base64,${Buffer.from('<html>'.repeat(9)).toString('base64')}`;
  // The text has the right prefix and 54 bytes, so it gets as far as the PNG signature; 513 is one
  // pixel more than the first test gets accepted.
  for (const image of [svg, text, '', await picture(513), await picture(8, 9)])
    await expect(add('wrong', image)).rejects.toMatchObject({ status: 400 });
  for (const name of ['', 'Big', 'a b', '../x', 'x'.repeat(41)])
    await expect(add(name, await picture(8))).rejects.toMatchObject({ status: 400 });
});

test('nobody fills everybody’s picker', async () => {
  const image = await picture(8);
  const added = await Promise.allSettled(Array.from({ length: 40 }, (_, at) => add(`noise-${at}`, image)));
  expect(added).toContainEqual({ status: 'rejected', reason: expect.objectContaining({ status: 429 }) });
});
