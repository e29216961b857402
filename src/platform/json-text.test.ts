import assert from 'node:assert/strict';
import { test } from 'vitest';
import { jsonText, messageText } from './json-text.ts';

test('a value that is JSON text already joins the message around it', () => {
  const scene = (text: string) => jsonText<object>(Buffer.from(text));
  const message = [7, { name: 'Küste', scene: scene('{"items":["é"]}'), assets: [] }, scene('[]')];
  assert.deepEqual(
    JSON.parse(
      messageText(message)
        .map((part) => Buffer.from(part))
        .join(''),
    ),
    [7, { name: 'Küste', scene: { items: ['é'] }, assets: [] }, []],
  );
  assert.deepEqual(messageText([7, null]), ['[7,null]']);
});
