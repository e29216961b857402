import { expect, test } from 'vitest';
import { consentFor } from './consent.ts';

const isSaid = (text: string, tool: string, source: string, args = {}) =>
  consentFor(tool, source, args)?.words.test(text);
const upload = (text: string, folder: string) => isSaid(text, 'upload_dropbox', 'Dropbox', { folder });

test('an account is open to whom the user has sent there', () => {
  expect(isSaid('Was steht in der E-Mail von Ilse?', 'read_email', 'Gmail')).toBe(true);
  expect(isSaid('Tidy up the board', 'read_email', 'Gmail')).toBe(false);
  expect(isSaid('Look into my dropbox', 'list_dropbox_files', 'Dropbox')).toBe(true);
  expect(consentFor('list_boards', 'Other boards', {})).toBeUndefined();
});

test('files go where the user has said, and a part of a word isn’t enough', () => {
  expect(upload('Put them into Lamps (2026), please', '/Clients/Lamps (2026)/')).toBe(true);
  expect(upload('Lade sie nach Möbel hoch', '/MÖBEL')).toBe(true);
  expect(upload('Put the overlamps into my Dropbox', '/Lamps')).toBe(false);
  expect(upload('Put them into my Dropbox', '/')).toBe(false);
  expect(upload('Put them into my Dropbox', '')).toBe(false);
});
