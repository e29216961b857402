// Files of half a gigabyte and long documents that the assistant brings into the running application, beside a plain
// download of the same bytes.

import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { startBringing } from './bringing.ts';
import { report } from './measure.ts';
import { pdf } from './pdf.ts';

const megabyte = 1024 * 1024;
/**
 * Profile and plain download lie in the same folder, so both are written to the same disk. The
 * variable lets that be another one than the system's temporary folder.
 */
const folder = mkdtempSync(join(process.env['QUILLFEN_BENCH_FOLDER'] ?? tmpdir(), 'quillfen-'));
const { sites, start, stop } = await startBringing();
/**
 * Node loads the script into the core before the application's own code, and it answers the
 * question for stalls. Its path is taken from the working folder.
 */
const { app, bring } = await start({
  profile: join(folder, 'profile'),
  env: { NODE_OPTIONS: `--import ${join(process.cwd(), 'tests/stalls.mjs')}` },
});

/** The longest time that the core's thread was busy since the last question. */
async function stall(): Promise<number> {
  app.core.send('stall');
  for (;;) {
    // Other messages of the core come by the same channel and are passed over. A stall of 0 is an
    // answer too, hence the comparison with undefined.
    const [message] = await once(app.core, 'message');
    if (message.stall !== undefined) return message.stall;
  }
}
/** The most memory that the core has had, in megabytes. */
const memory = () => Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${app.core.pid}/status`, 'utf8'))?.[1]) / 1024;

/**
 * These 25 characters 40 times make 1000 for a page, and 200 pages make about 200,000 characters
 * of text to read.
 */
const words = 'Brass lamp, thinner rim. '.repeat(40);
const text = Array.from({ length: 200 }, (_, page) => `${page} ${words}`);
sites.file('files.example/long.pdf', { type: 'application/pdf', body: pdf(text, 60 * megabyte) });
// A first import that finds no file, so that what is loaded once for importing is not counted with
// the large PDF. The question after it clears the stalls so far.
await bring('https://files.example/gone.pdf');
await stall();
/**
 * The figure is a peak and does not fall. With 300 before and 340 after, 40 is reported; work that
 * stays below the former peak adds nothing.
 */
const before = memory();
await bring('https://files.example/long.pdf');
report('A PDF of 60 MB: the longest task of the core', await stall(), 50, ' ms');
report('and more memory of it', memory() - before, 60, ' MB');

const part = Buffer.alloc(megabyte, 'film');
sites.answer('files.example/film.zip', (_, response) => {
  response.writeHead(200, { 'Content-Type': 'application/zip', 'Content-Length': 512 * megabyte });
  // The next part is written only when the one before has been handled, so the server does not
  // pile up 512 MB. It ends after 512 parts, which is the length announced, and gives up when the
  // other side has gone.
  const more = (left: number): void => {
    if (!left) response.end();
    else if (!response.destroyed) response.write(part, () => more(left - 1));
  };
  more(512);
});
/**
 * Not awaited here, because the answer comes only after the choice in the window below.
 */
const told = bring('https://files.example/film.zip');
const review = await app.window('file-review');
await review.getByRole('checkbox').check();
const most = memory();
const timed = async (work: () => Promise<unknown>): Promise<number> => {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
};
/**
 * The clock starts with the click that accepts the file, so opening the window and ticking the box
 * are not in the time.
 */
const took = await timed(async () => {
  await review.getByRole('button', { name: 'Include selected files' }).click();
  await told;
});
report('A file of 512 MB: the longest task of the core', await stall(), 50, ' ms');
report('and more memory of it', memory() - most, 60, ' MB');
// Both read it once more, to know it again.
const plain = await timed(async () => {
  const file = join(folder, 'plain');
  await promisify(execFile)('curl', ['-so', file, '-H', 'x-site: files.example', `${sites.address}/film.zip`]);
  await promisify(execFile)('sha256sum', [file]);
});
// A ratio, not seconds: 20 seconds beside 10 for the plain way would be 2.
report('and its time, in those of a plain download', took / plain, 2);
// The application goes before the sites it loads from, and the folder last, when nothing writes
// there any more.
await app.stop();
await stop();
rmSync(folder, { recursive: true, force: true });
