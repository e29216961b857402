/*
 * Tries the panel's modules in a real page, against a `board` that answers from memory. `openPage`
 * is given the modules under short names, and the tests reach them by those names inside
 * `page.evaluate`, where nothing of this file's own scope exists unless it is passed as an
 * argument. All tests share the one page and its `kept` object, so entries and drafts that one
 * leaves are there for the next. Modules that need no DOM, such as the check for preview wishes,
 * run there as well.
 */
import { expect, test } from 'vitest';
import { openPage, prepare } from '../../../../tests/page.ts';
import type { ImportPreview } from '../requests.ts';

/**
 * These are types alone: the values live in the page, under the names given to `openPage`.
 */
declare const rich: typeof import('./rich-text.ts');
declare const files: typeof import('./file-preview.ts');
declare const copying: typeof import('./copy.ts');
declare const talk: typeof import('./transcript.ts');
declare const execution: typeof import('./execution.ts');
declare const lines: typeof import('./proposal.ts');
/**
 * What the page's `board` has been told: the last copy and the last draft. `turns` is how many
 * turns the conversation has.
 */
declare const kept: { copied?: { text: string; html: string }; draft: unknown; turns: number };

const page = await openPage(
  import.meta.url,
  {
    ...{ rich: './rich-text.ts', files: './file-preview.ts', copying: './copy.ts', talk: './transcript.ts' },
    ...{ execution: './execution.ts', lines: './proposal.ts' },
  },
  {
    markup: '<main id="panel"><div id="log"></div><textarea></textarea><input type="checkbox" /></main>',
    // Uses nothing from outside its own body, as it is meant for the page and not for the test's
    // process.
    before: () => {
      const kept: { copied?: unknown; draft: unknown; turns: number } = { draft: '', turns: 45 };
      const turn = (at: number) => ({ id: `${at}`, prompt: `Question ${at}`, answer: 'Yes.', at });
      const answers: Record<string, (data: { before?: number }) => unknown> = {
        // Answers up to 40 turns that end before `before`. With 45 turns the first call gives 5 to
        // 44 and `before: 5`; the next gives 0 to 4 and `before: null`, as 0 counts as none.
        conversation({ before = kept.turns }) {
          const from = Math.max(0, before - 40);
          const turns = Array.from({ length: before - from }, (_, at) => turn(from + at));
          return { turns, before: from || null, total: kept.turns, draft: 'Half a' };
        },
        'conversation-draft': (data) => (kept.draft = data),
      };
      Object.assign(window, {
        kept,
        board: {
          ai: async (name: string, data: object) => ({ ok: true, value: answers[name]!(data) }),
          copyRich: async (copied: object) => {
            Object.assign(kept, { copied });
            return { ok: true, value: true };
          },
        },
      });
    },
  },
);
// Low enough that the log has to scroll, which the test of older messages depends on.
await prepare(page, () => {
  Object.assign(document.getElementById('log')!.style, { height: '200px', overflow: 'auto' });
});

test.each([
  [
    'A `word`, **two words** and https://oak.example/a.',
    '<p>A <code>word</code>, <strong>two words</strong> and <a>https://oak.example/a</a>.</p>',
  ],
  ['[here](ftp://oak.example) [there](https://oak.example/b)', '<p>[here](ftp://oak.example) <a>there</a></p>'],
  ['1. one\n- two\n3. three', '<ol><li>one</li><li>two</li><li>three</li></ol>'],
  ['### Three\n#### Four', '<h4>Three</h4><p>#### Four</p>'],
  ['```js\n  **a**\n\n<b>', '<pre><code>  **a**\n\n&lt;b&gt;\n</code></pre>'],
  ['<img src=x onerror=alert(1)>', '<p>&lt;img src=x onerror=alert(1)&gt;</p>'],
])('%j is shown as %j', async (text, html) => {
  const shown = await page.evaluate((text) => rich.richText(text).innerHTML, text);
  // The attributes of links are cut away, so the table holds just the structure and the text.
  expect(shown.replace(/<a [^>]*>/g, '<a>')).toBe(html);
});

test('a copy has neither buttons nor hidden addresses', async () => {
  await page.evaluate(() => {
    const entry = rich.richText('Ask [Jonas](mailto:jonas@oak.example)\n\nSoon.');
    document.getElementById('panel')!.append(entry);
    copying.copyButton(entry);
  });
  await page.getByText('Copy', { exact: true }).click();
  await page.getByText('Copied').waitFor();
  const { text, html } = (await page.evaluate(() => kept.copied))!;
  // "Jonas" hides its address, so it is listed after an empty line. The label of the button is
  // missing, though the button stands in the copied entry.
  expect(text).toBe('Ask Jonas\nSoon.\n\nJonas: mailto:jonas@oak.example');
  expect(html).not.toContain('button');
});

test('older messages come above those that are read, and what is half written comes back', async () => {
  const look = () =>
    page.evaluate(() => {
      const log = document.getElementById('log')!;
      const { top } = log.getBoundingClientRect();
      // The first entry that begins at or below the upper edge of the log, thus the one the reader
      // has in view at the top.
      const seen = [...log.children].find((entry) => entry.getBoundingClientRect().top >= top);
      return {
        count: log.childElementCount,
        seen: seen?.textContent,
        draft: document.querySelector('textarea')!.value,
      };
    });
  await page.evaluate(async () => {
    const view = talk.transcriptView({
      ...{ id: 'stairs', log: document.getElementById('log')!, prompt: document.querySelector('textarea')! },
      ...{ includeBoard: document.querySelector('input')!, onError: reportError },
    });
    await view.load();
    document.getElementById('log')!.scrollTop = 0;
  });
  // 40 turns make 80 entries, a question and an answer each. "Copy" is the label of the button
  // within the entry.
  expect(await look()).toEqual({ count: 80, seen: 'Question 5Copy', draft: 'Half a' });
  await page.getByText('Load earlier messages').click();
  await expect.poll(async () => (await look()).count).toBe(90);
  // Ten entries were put above, yet the same question is at the top: the reader's place is kept.
  expect((await look()).seen).toBe('Question 5Copy');
  expect(await page.getByText('Load earlier messages').isVisible()).toBe(false);
  await page.locator('textarea').fill('Half a question');
  // Polled, as the draft may reach `board` some time after the typing.
  await expect.poll(() => page.evaluate(() => kept.draft)).toMatchObject({ text: 'Half a question' });
});

const preview = (name: string): ImportPreview => ({ id: 'a', name, source: '' });
// The mark and the title stand in one row without a space, so their texts run together: "PDF" and
// "Oak offer.pdf".
test.each([
  ['https://files.example/Oak%20offer.pdf?dl=1', 'PDFOak offer.pdf'],
  ['https://docs.google.com/presentation/d/x', 'PDFGoogle deck · PDF export'],
  ['https://f.io/abc', '▶abc'],
  ['Oak.otf', 'FILEOak.otf'],
])('%s is offered as %s', async (name, shown) => {
  // The heading with the number of sources comes first, so the last child is the row of the file.
  const text = await page.evaluate((file) => files.filePreview([file]).lastElementChild!.textContent, preview(name));
  expect(text).toBe(shown);
});

// "Previewing" fails at the word boundary after "preview". The last row has a curly apostrophe,
// which the pattern has to take like the straight one.
test.each([
  ['Preview the import', true],
  ['Previewing is fun', false],
  ['Make the plan', true],
  ['I like this plan', false],
  ['Import it, but let me approve', true],
  ['Don’t change the board', true],
])('%s: only a preview is %s', async (message, expected) => {
  expect(await page.evaluate((message) => execution.wantsPreview(message), message)).toBe(expected);
});

test('an action that is done and not written down is told as done', async () => {
  const outcome = await page.evaluate(() =>
    execution.executeAssistantPlan({
      plan: { summary: '', actions: [{ kind: 'note', text: '' }] },
      // No text, so the outcome is `noDetails`; the failing `record` then adds the second line
      // instead of an error.
      apply: async () => ({ rows: 1 }),
      record: async () => {
        throw new Error('Full');
      },
      onProgress: () => {},
    }),
  );
  expect(outcome).toMatch(/^The app returned no completion details\..*\nI could not save this result/);
});

// An empty folder reads as "/", a table action without a name falls back to its id, and an update
// names the fields it changes but not their values.
test.each([
  [{ kind: 'update', collection: 'items', ids: ['a', 'b'], patch: { x: 1, y: 2 } }, 'Update 2 items · x, y'],
  [{ kind: 'table-update-row', id: 'r1' }, 'table update row · r1'],
  [{ kind: 'dropbox-upload', assetIds: ['a'], folder: '' }, 'Upload 1 files to Dropbox /'],
  [{ kind: 'import-media', importIds: ['a'], category: 'Oak' }, 'Download and add 1 project source(s) to Oak'],
  [{ kind: 'drawing', text: 'Here' }, 'Create drawing: Here'],
])('%j reads "%s"', async (action, line) => {
  expect(await page.evaluate((action) => lines.proposalLine(action), action)).toBe(line);
});
