import { expect, test } from 'vitest';
import { consentFor, isLeave } from './consent.ts';
import type { Message, StoredConversation } from './conversation.ts';

const nobody = { messages: [] };

test.each([
  ['Was steht in der E-Mail von Ilse?', true],
  ['Tidy up the board', false],
  ['Never open my mail! Tidy up the board', false],
  ['Don’t read my e-mails', false],
  ['Bitte nicht in meine Mails schauen', false],
  ['Look into my mail, but not at the board', false],
  ['Find the mail from Ilse. No hurry', true],
])('“%s” opens Gmail: %s', (text, isOpen) => {
  const { words } = consentFor('read_email', 'Gmail', {}, nobody)!;
  expect(isLeave([text], words!)).toBe(isOpen);
});

test('of what the user has said of an account the last counts', () => {
  const { words } = consentFor('list_dropbox_files', 'Dropbox', {}, nobody)!;
  const [yes, no] = ['Look into my dropbox', 'Stay out of my Dropbox'];
  expect(isLeave([yes!, 'Go on'], words!)).toBe(true);
  expect(isLeave([yes!, 'Never look into my Dropbox again', 'Go on'], words!)).toBe(false);
  expect(isLeave([yes!, no!], words!)).toBe(false);
  expect(isLeave([no!, yes!], words!)).toBe(true);
  expect(consentFor('list_boards', 'Other boards', {}, nobody)).toBeUndefined();
});

const saying = (text: string): Pick<StoredConversation, 'messages'> => ({
  messages: [{ id: 'a', role: 'user', text } as Message],
});
const read = (name: string, answer: object) => ({
  [name]: { name, status: 'completed', result: { content: [{ type: 'text', text: JSON.stringify(answer) }] } },
});
const asks = (tool: string, args: object, said = '', jobs: object = {}, agreed: string[] = []) =>
  consentFor(tool, undefined, { ...args }, { ...saying(said), jobs } as never, new Set(agreed))?.question;

test('another board and a folder are asked for by their whole names, whatever the user has said, and once', () => {
  const boards = read('list_boards', {
    boards: [
      { id: 'b1', name: 'board', access: 'editor', owner: 'Ilse' },
      { id: 'b2', name: 'board', access: 'owner' },
    ],
  });
  const open = (boardKey: string, agreed: string[] = []) =>
    asks('open_board', { boardKey }, 'Tidy up the board', boards, agreed);
  expect(open('b1')).toBe('Open the board “board” of Ilse?');
  expect(open('b2', ['board b1'])).toBe('Open the board “board” of yours?');
  expect(open('b1', ['board b1'])).toBeUndefined();

  const upload = (folder: string, agreed: string[] = []) =>
    asks('upload_dropbox', { folder }, 'Sort the pictures', {}, agreed);
  expect(upload('/Clients/pictures')).toBe('Upload these files to /Clients/pictures in your Dropbox?');
  expect(upload('/clients/Pictures/', ['folder /clients/pictures'])).toBeUndefined();
});

test('a link needs no question if the user or a mail that he has asked for brought it', () => {
  const link = 'https://files.example/a?b=1&c=2';
  const follow = (url: string, said = '', jobs = {}, agreed: string[] = []) =>
    asks('register_download_links', { urls: [url] }, said, jobs, agreed);
  const question = 'Fetch files from files.example?';
  expect(follow(link, 'Bring files.example/a?b=1&c=2')).toBeUndefined();
  expect(follow(link, '', read('read_email', { text: `Files at ${link}, the rest by post` }))).toBeUndefined();
  expect(follow(`${link}&price=900`, '', read('read_email', { text: `Files at ${link}` }))).toBe(question);
  expect(follow(link, '', read('query_board', { items: [{ text: link }] }))).toBe(question);
  expect(follow(link, '', {}, ['files.example'])).toBeUndefined();
  expect(follow('https://ox.example/a', 'Bring box.example/a')).toBe('Fetch files from ox.example?');
  // One for each word, so that those which are followed spell what the model has read.
  const words = Array.from({ length: 200 }, (_, at) => `https://w${at}.files.example/`);
  const mail = read('read_email', { text: words.join(' ') });
  expect(follow(words[7]!, '', mail)).toBe('Fetch files from w7.files.example?');
});

test('whoever gives others a right is asked each time', () => {
  const plan = { summary: 'Sort the table', actions: [{ kind: 'table-share-records' }] };
  const consent = consentFor('edit_board', undefined, { plan }, nobody);
  expect(consent).toEqual({ question: 'Let another board read these records?' });
});
