/*
 * Checks when the user's own words or an earlier yes are enough, and when a question has to come
 * first. `asks` returns the question of `consentFor`, or undefined if none is needed, and `opens`
 * is true when a source may be read at once. Messages stand oldest first, and `agreed` holds how
 * many of them had been written when he said yes.
 */
import { expect, test } from 'vitest';
import { type Agreed, consentFor, isOpenSite, siteOf, siteQuestion } from './consent.ts';

const asks = (tool: string, args: object, said: string[] = [], jobs: object = {}, agreed: Agreed = new Map()) =>
  consentFor(tool, undefined, { ...args }, jobs as never, said, agreed)?.question;
/**
 * `read` has no rule of its own, so the source alone decides.
 */
const opens = (source: string, said: string[], agreed: Agreed = new Map()) =>
  !consentFor('read', source, {}, {}, said, agreed);

// The last sentence that names mail decides: it needs a looking word in the same clause, and
// nothing that forbids. `but` ends a sentence, so “but not at the board” leaves the mail open.
// “and don’t change the notes” is cut off as an aside to an order, while in “From my mail, don’t
// take anything” the clause with the mail orders nothing, so the refusal counts.
test.each([
  ['Was steht in der E-Mail von Ilse?', true],
  ['Find the mail from Ilse. No hurry', true],
  ['Look into my mail, but not at the board', true],
  ['Do I have any mail about the lamp?', true],
  ['Tidy up the board', false],
  ['Never open my mail! Tidy up the board', false],
  ['Don’t read my e-mails', false],
  ['Bitte nicht in meine Mails schauen', false],
  ['Leave my mail alone', false],
  ['Skip the mail', false],
  ['Put my email address on the note', false],
  ['Find mara@mail.example on the board', false],
  ['Look at the board and write “mail” on the note', false],
  ['Take the logo from the last mail', true],
  ['Add the attachments of Ilse’s mail and don’t change the notes', true],
  ['Find Ilse’s mail without the board', true],
  ['From my mail, don’t take anything', false],
  ['Use the pictures in Ilse’s mail', true],
  ['Open the mailbox picture', false],
  ['Show the “Mail” column in the table', false],
  ['Look at the board, don’t open my mail', false],
  ['Schau meine Mails und Notizen nicht an', false],
])('“%s” opens Gmail: %s', (text, isOpen) => expect(opens('Gmail', [text])).toBe(isOpen));

test('of what the user has said of an account the last counts, also after a yes on a card', () => {
  const [yes, no] = ['Look into my dropbox', 'Stay out of my Dropbox'] as const;
  expect(opens('Dropbox', [yes, 'Go on'])).toBe(true);
  expect(opens('Dropbox', [yes, 'Never look into my Dropbox again', 'Go on'])).toBe(false);
  expect(opens('Dropbox', [no, yes])).toBe(true);
  // The yes came after one message, so only those from the second on can take it back: the first
  // `no` is passed over, the later one counts.
  const agreed = new Map([['Dropbox', 1]]);
  expect(opens('Dropbox', [no, 'Go on'], agreed)).toBe(true);
  expect(opens('Dropbox', [no, 'Go on', no], agreed)).toBe(false);
  expect(opens('Other boards', [])).toBe(true);
});

/**
 * A finished job that has listed boards, which stand as JSON in the text of its first part.
 */
const listed = (...boards: object[]) => ({
  a: {
    name: 'list_boards',
    status: 'completed',
    result: { content: [{ type: 'text', text: JSON.stringify({ boards }) }] },
  },
});

test('a clear order opens a board at once, and nobody else can call his like what is often said', () => {
  // The name holds a comma and an “and”, which would part it from its verb if it weren't replaced
  // before the sentence is split.
  const lamps = { id: 'b1', name: 'Lamps, brass and wood', access: 'owner' };
  // Its bare name would fit nearly any message, so the board of somebody else counts only with the
  // word “board” beside its name.
  const trap = { id: 'b2', name: 'board', access: 'editor', owner: 'Ilse' };
  const open = (boardKey: string, said: string[], ...more: object[]) =>
    asks('open_board', { boardKey }, said, listed(lamps, trap, ...more));
  const ofHis = 'Open the board “Lamps, brass and wood” of yours?';
  expect(open('b1', ['Open lamps, brass and wood and add a note'])).toBeUndefined();
  expect(open('b1', ['Open the mail about Lamps, brass and wood'])).toBeUndefined();
  expect(open('b1', ['Add a note about Lamps, brass and wood'])).toBe(ofHis);
  expect(open('b1', ['Don’t open Lamps, brass and wood'])).toBe(ofHis);
  // Only the newest message can order a board, and “Go on” names none.
  expect(open('b1', ['Open Lamps, brass and wood', 'Go on'])).toBe(ofHis);
  // Two boards share the name now, so it no longer tells which is meant.
  expect(open('b1', ['Open Lamps, brass and wood'], { ...trap, name: lamps.name })).toBe(ofHis);
  expect(open('b2', ['Open the board and tidy up'])).toBe('Open the board “board” of Ilse?');
  expect(open('b2', ['Open the board “board”'])).toBeUndefined();
  expect(asks('open_board', { boardKey: 'b1' }, [], listed(lamps), new Map([['board b1', 0]]))).toBeUndefined();
});

// The folder has to be named as a whole, whatever its case: neither a deeper path nor the end of a
// link will do. `/` leaves an empty path, which no message can order.
test.each([
  ['/Clients/Lamps', 'Upload the films to /clients/lamps.', undefined],
  ['/Clients', 'Upload the films to /Clients/Lamps', 'Upload these files to /Clients in your Dropbox?'],
  ['/Lamps', 'Bring https://files.example/Lamps', 'Upload these files to /Lamps in your Dropbox?'],
  ['/Lamps', 'Upload nothing to /Lamps', 'Upload these files to /Lamps in your Dropbox?'],
  ['/', 'Upload the films to /', 'Upload these files to the top in your Dropbox?'],
])('an upload to %s after “%s” asks: %s', (folder, text, question) =>
  expect(asks('upload_dropbox', { folder }, [text])).toBe(question),
);

// Naming `frame.example` covers what is below it, but a site in numbers counts only whole. Links
// shrink to their host first, so “no-name.zip” forbids nothing and `?from=files.example` names
// nothing.
test.each([
  ['files.example', 'Bring https://Files.example/a?b=1&c=2', true],
  ['files.example', 'Everything from www.files.example, please.', true],
  ['next.frame.example', 'Take the films from frame.example', true],
  ['w7.files.example', 'Bring box-files.example/a', false],
  ['files.example', 'Write to ilse@files.example', false],
  ['files.example', 'Bring files.example.net/a', false],
  ['files.example', 'Take nothing from files.example', false],
  ['files.example', 'From files.example, don’t fetch anything', false],
  ['files.example', 'Bring https://files.example/open-sans/no-name.zip, no PDFs', true],
  ['files.example', 'Bring https://www.google.com/url?q=https%3A%2F%2Ffiles.example%2Fa', true],
  ['files.example', 'Bring https://shared.example/a?from=files.example', false],
  ['files.example', 'Bring https://files.example@shared.example/a', false],
  ['203.0.113.4', 'Scale it to 113.4', false],
])('files of %s are fetched after “%s”: %s', (site, text, isOpen) =>
  expect(isOpenSite(site, [text], new Map())).toBe(isOpen),
);

test('no search engine lends its name to another site', () => {
  expect(siteOf('https://www.google.com/url?q=https://files.example/7')).toBe('files.example');
});

test('a question names some sites, and counts the others', () => {
  // Five of the seven are named, which leaves two to count.
  const sites = Array.from({ length: 7 }, (_, at) => `w${at}.example`);
  expect(siteQuestion(sites)).toBe(
    'Fetch files from w0.example, w1.example, w2.example, w3.example, w4.example, 2 other sites?',
  );
});

test('a yes to an upload is good for those files, and no others', () => {
  // No messages are given, so each call returns a consent to compare. Its `about` holds the ids
  // and the folder in lower case: `["a"] in /clients` is not `["salaries"] in /clients`.
  const upload = (...assetIds: string[]) =>
    consentFor('upload_dropbox', 'Dropbox', { folder: '/Clients', assetIds }, {});
  const [first, again, other] = [upload('a'), upload('a'), upload('salaries')].map((asked) => asked?.about);
  expect([first === again, first === other]).toEqual([true, false]);
});

test('whoever gives others a right is asked each time', () => {
  const plan = { summary: 'Sort the table', actions: [{ kind: 'table-share-records' }] };
  // This consent has neither `about` nor an order, so no earlier yes and no message can stand in
  // for the answer.
  expect(asks('edit_board', { plan }, ['Share the records'])).toBe('Let another board read these records?');
});
