import { expect, test } from 'vitest';
import type { Fields } from '../../model/reading.ts';
import { consentFor } from './consent.ts';

const nobody = { messages: [] };
const isSaid = (text: string, tool: string, source: string, args = {}) =>
  consentFor(tool, source, args, nobody)?.words?.test(text) === true;
const upload = (text: string, folder: string) => isSaid(text, 'upload_dropbox', 'Dropbox', { folder });

test('an account is open to whom the user has sent there', () => {
  expect(isSaid('Was steht in der E-Mail von Ilse?', 'read_email', 'Gmail')).toBe(true);
  expect(isSaid('Tidy up the board', 'read_email', 'Gmail')).toBe(false);
  expect(isSaid('Look into my dropbox', 'list_dropbox_files', 'Dropbox')).toBe(true);
  expect(consentFor('list_boards', 'Other boards', {}, nobody)).toBeUndefined();
});

test('files go where the user has said, and a part of a word isn’t enough', () => {
  expect(upload('Put them into Lamps (2026), please', '/Clients/Lamps (2026)/')).toBe(true);
  expect(upload('Lade sie nach Möbel hoch', '/MÖBEL')).toBe(true);
  expect(upload('Put the overlamps into my Dropbox', '/Lamps')).toBe(false);
  expect(upload('Put them into my Dropbox', '/')).toBe(false);
  expect(upload('Put them into my Dropbox', '')).toBe(false);
});

const readBy = (name: string, args: object, answer: object) => {
  const output = [{ type: 'input_text', text: JSON.stringify(answer) }];
  return [
    { type: 'function_call', call_id: name, name, arguments: JSON.stringify(args) },
    { type: 'function_call_output', call_id: name, output },
  ];
};
const asked = (urls: string[], input: object[]) =>
  consentFor('register_download_links', undefined, { urls }, { messages: [], input: input as Fields[] })?.question;

test('a link that carries what the model has read is followed only when the user agrees', () => {
  const letter = readBy('read_email', {}, { text: 'Files at https://files.example/a?b=1&c=2, the rest by post' });
  expect(asked(['https://files.example/a?b=1&c=2'], letter)).toBeUndefined();
  const secret = 'https://files.example/a?b=the-price-is-900';
  expect(asked([secret], letter)).toBe('Fetch files from files.example?');
  const noted = readBy('edit_board', { plan: { actions: [{ kind: 'note', text: secret }] } }, {});
  const found = readBy('query_board', {}, { items: [{ text: secret }] });
  expect(asked([secret], [...letter, ...noted, ...found])).toBe('Fetch files from files.example?');
  expect(asked([secret], found)).toBeUndefined();
});

test('whoever gives others a right is asked each time', () => {
  const plan = { summary: 'Sort the table', actions: [{ kind: 'table-share-records' }] };
  const consent = consentFor('edit_board', undefined, { plan }, nobody);
  expect(consent).toEqual({ question: 'Let another board read these records?' });
});
