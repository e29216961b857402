import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, extname, join } from 'node:path';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type FileReview, FileReviewError } from '../../../imports/file-policy.ts';
import type { ImportService } from '../../imported.ts';
import type { Downloaded } from './downloads.ts';
import { importService } from './import.ts';
import type { Source } from './tickets.ts';

const dir = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(dir, { recursive: true }));
// Runs after a failed test too, so a stopped clock doesn't reach the next one.
afterEach(() => vi.useRealTimers());

/** What lies at each address, by its content; a PDF's is the links in it. */
let web: Record<string, string>;
/**
 * Addresses whose files are refused as too large until the service asks again with `allowLarge`.
 */
let large: string[];
let downloads: string[];
/** What the user was asked, and what he takes: all files whose names he likes. */
let asked: string[][];
let likes: (name: string) => boolean;
let service: ImportService;
// A new service each time, since it remembers its tickets, downloads and inspected documents.
beforeEach(() => {
  [web, large, downloads, asked, likes] = [{}, [], [], [], () => true];
  let count = 0;
  service = importService({
    dir,
    // `import` asks for the account here. It must be the owner that `idsOf` issues ids for, or
    // none of them would be found.
    api: async () => Response.json({ user: { id: 'mara' } }),
    progress: () => {},
    registerAsset: async (path, name) => ({ id: basename(path), name, type: 'image', url: '' }),
    async inspectPdf() {
      const url = (link: string) => ({ url: link, page: 1, kind: 'text' as const });
      // The inspector gets a path, not an address, so it takes the address that was downloaded
      // last. This holds as long as a PDF is inspected before the next download begins.
      const links = web[downloads.at(-1)!]!.split(' ').map(url);
      return { pages: 1, text: 'Words', textTruncated: false, textReadable: true, links };
    },
    async reviewFiles(files: readonly FileReview[]) {
      asked.push(files.map(({ name }) => name));
      // The answer is a list of positions, not of names: if the first and third of three files are
      // liked, it is 0 and 2.
      return files.flatMap(({ name }, at) => (likes(name) ? at : []));
    },
    async download(source: Source, { allowLarge } = {}): Promise<Downloaded> {
      const address = 'url' in source ? source.url : source.name;
      // Noted before anything can fail, so attempts that bring nothing are counted too.
      downloads.push(address);
      const content = web[address];
      // Compared with `undefined` because an empty file is still a file, as `Thumbs.db` is below.
      if (content === undefined) throw new Error('Nothing is there.');
      const name = basename(address);
      if (large.includes(address) && !allowLarge) throw new FileReviewError(name, address, 2e8);
      // The number keeps files of the same name apart.
      const path = join(dir, `${count++}${extname(name)}`);
      writeFileSync(path, content);
      return { files: [{ path, name }], failures: [] };
    },
  });
});

const at = (name: string): string => `https://files.example/${name}`;
/**
 * Ids come about as they do for a mail, by decorating its links, and belong to `mara`.
 */
const idsOf = (...names: string[]): string[] =>
  service.decorate('mara', { id: '1', links: names.map(at) }).links!.map(({ importId }) => importId as string);
const bring = async (names: string[], options = {}) => {
  const answer = await service.import(idsOf(...names), options);
  return { ...answer, files: answer.files.map(({ asset }) => asset.name) };
};

test('stopped, it ends at once and fetches nothing more', async () => {
  web = { [at('a.png')]: 'a', [at('b.png')]: 'b' };
  const stop = new AbortController();
  const bringing = bring(['a.png', 'b.png'], { signal: stop.signal });
  stop.abort(new Error('Stopped.'));
  await expect(bringing).rejects.toThrow('Stopped.');
  // Time for a download that was wrongly continued to show itself.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(downloads).not.toContain(at('b.png'));
});

test('an id leads to one source, for an hour, and for one account', async () => {
  // Only the date stands still; timers and promises run on, so awaiting the service doesn't hang.
  vi.useFakeTimers({ toFake: ['Date'] });
  // A fragment doesn't make another source: `a.png#top` gets the id of `a.png`.
  const [id, same, other] = idsOf('a.png', 'a.png#top', 'b.png');
  expect([same === id, other === id]).toEqual([true, false]);
  expect(service.preview('mara', [id!])).toEqual([{ id, name: at('a.png'), source: at('a.png') }]);
  expect(() => service.preview('ilse', [id!])).toThrow('The import proposal contains an unavailable source.');
  vi.advanceTimersByTime(3_600_000);
  await expect(service.import([id])).rejects.toThrow('expired or belongs to another account');
  // Issuing the link again revives the same id after it ran out.
  expect(idsOf('a.png')).toEqual([id]);
  expect(downloads).toEqual([]);
  // With `a.png` these make 2000 live tickets, as `b.png` has run out. One more is refused, while
  // a link that already has its ticket still gets its id. An hour later there is room again.
  idsOf(...Array.from({ length: 1999 }, (_, number) => `${number}.png`));
  expect(() => idsOf('one-more.png')).toThrow('This import session is full.');
  expect(idsOf('a.png')).toEqual([id]);
  vi.advanceTimersByTime(3_600_000);
  idsOf('one-more.png');
});

test('each source ends in one of the lists, and the same file counts once', async () => {
  web = { [at('a.png')]: 'coast', [at('b.png')]: 'coast', [at('logo.otf')]: 'font', [at('Thumbs.db')]: '' };
  const names = ['a.png', 'b.png', 'gone.png', 'logo.otf', 'Thumbs.db'];
  const found = await bring(names, { policy: { downloadTypes: ['image', 'other'] } });
  expect(found).toMatchObject({
    files: ['a.png'],
    duplicates: [{ name: 'b.png', duplicateOf: 'a.png' }],
    failures: [{ name: at('gone.png'), error: 'Nothing is there.' }],
    references: [{ name: 'logo.otf', url: at('logo.otf'), description: expect.stringMatching(/^font asset/) }],
    skipped: [{ name: 'Thumbs.db' }],
  });
  // A file that was brought is kept and not fetched twice, but a failure is forgotten and tried
  // again: hence one request for `a.png` and two for `gone.png`.
  await bring(['a.png', 'gone.png']);
  expect(downloads.filter((address) => address === at('a.png'))).toHaveLength(1);
  expect(downloads.filter((address) => address === at('gone.png'))).toHaveLength(2);
});

test('nothing is asked of a site before the user has agreed, whatever leads there', async () => {
  const far = 'https://far.example/a.png';
  web = { [at('brief.pdf')]: [far, at('b.png')].join(' '), [at('b.png')]: 'b', [far]: 'a' };
  const follow = async (links: readonly string[]) => links.filter((link) => link !== far);
  const mail = service.decorate('mara', { id: '1', links: [far, at('brief.pdf')] });
  const [first, brief] = mail.links!.map(({ importId }) => importId as string);
  // One unwanted site is enough to refuse the whole proposal, even though `brief.pdf` alone would
  // be admitted.
  await expect(service.admit('mara', [first!, brief!], follow)).rejects.toThrow('The user doesn’t want files');
  await service.admit('mara', [brief!], follow);
  // The consent given for `brief.pdf` also governs the links inside it: `b.png` is fetched and the
  // far one skipped.
  expect((await service.import([brief])).skipped).toEqual([{ name: far, reason: expect.any(String) }]);
  await service.inspectDocuments('mara', service.decorate('mara', { id: '1', links: ['https://far.example/b.pdf'] }), {
    follow: async () => [],
  });
  expect(downloads).toEqual([at('brief.pdf'), at('b.png')]);
});

test('documents lead to further sources, but not without end', async () => {
  web = {
    [at('brief.pdf')]: [at('a.png'), at('brief.pdf'), at('not.png'), 'https://meet.google.com/x', at('0.pdf')].join(
      ' ',
    ),
    [at('a.png')]: 'coast',
  };
  // A chain in which each PDF leads to the next. `0.pdf` to `7.pdf` are brought, `8.pdf` is
  // reported as beyond the limit, and those after it are not met.
  for (let next = 0; next < 20; next++) web[at(`${next}.pdf`)] = at(`${next + 1}.pdf`);
  const { files, failures } = await bring(['brief.pdf'], { excluded: idsOf('not.png') });
  expect(files).toEqual(['brief.pdf', 'a.png', ...Array.from({ length: 8 }, (_, next) => `${next}.pdf`)]);
  const error = 'Project link discovery limit reached; this source was not imported.';
  expect(failures).toEqual([{ name: at('8.pdf'), source: at('8.pdf'), error }]);
});

test('the user decides on large and doubtful files, twice at most', async () => {
  web = {
    [at('film.mov')]: 'film',
    [at('other.mov')]: 'other',
    [at('offer.mov')]: 'offer',
    [at('deck.pdf')]: at('late.pdf'),
    [at('late.pdf')]: at('latest.mov'),
    [at('latest.mov')]: 'latest',
  };
  // Each file here is large, so none comes without a question.
  large = ['film.mov', 'other.mov', 'offer.mov', 'deck.pdf', 'late.pdf', 'latest.mov'].map(at);
  likes = (name) => name !== 'other.mov';
  const reviewSources = [{ importId: idsOf('offer.mov')[0], reason: 'It may belong to another project.' }];
  const { files, skipped } = await bring(['film.mov', 'other.mov', 'offer.mov', 'deck.pdf'], { reviewSources });
  // `offer.mov` is asked about twice: first because of the doubt, by its address since nothing is
  // fetched yet, then because of its size, by its file name. `late.pdf` turns up inside `deck.pdf`
  // and shares the second round. `latest.mov` would need a third.
  expect(asked).toEqual([
    ['film.mov', 'other.mov', at('offer.mov'), 'deck.pdf'],
    ['offer.mov', 'late.pdf'],
  ]);
  expect(files).toEqual(['film.mov', 'deck.pdf', 'offer.mov', 'late.pdf']);
  expect(skipped).toMatchObject([
    { name: 'other.mov', reason: 'Skipped at file review.' },
    { name: 'latest.mov', reason: 'Further nested files require another review.' },
  ]);
});

test('the documents of a mail are read once, and their links can be brought', async () => {
  // As Google's documents carry their links; the first two lead to where nothing is downloaded from.
  const wrapped = (link: string) => `https://www.google.com/url?q=${link}`;
  const closed = wrapped('http://old.example/');
  web = { 'brief.pdf': [closed, wrapped(closed), wrapped(at('a.png'))].join(' ') };
  const message = service.decorate('mara', { id: 'm1', attachments: [{ partId: '1', name: 'brief.pdf', size: 5 }] });
  const seen = new Set<string>();
  const read = await service.inspectDocuments('mara', message, { seen });
  expect(read).toMatchObject({
    documents: [{ name: 'brief.pdf', text: 'Words', pages: 1 }],
    links: [{ url: at('a.png'), discoveredFrom: { document: 'brief.pdf', page: 1 } }],
    documentWarnings: [],
  });
  // The same `seen` means the text is already with the model, so the document is listed without
  // it, and without a second download.
  const again = await service.inspectDocuments('mara', message, { seen });
  expect(again['documents']).toEqual([expect.objectContaining({ alreadyIncluded: true })]);
  expect(downloads).toEqual(['brief.pdf']);
});
