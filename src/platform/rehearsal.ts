// Stand-ins for what a test can't press or must not touch: file dialogs, the clipboard, the user's keys and other
// programs. The program that started the application sends the answers and hears what was asked.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { FileFilter, Host, HostWindow, Notice } from './host.ts';
import { fileStore, userSecrets } from './secrets.ts';

export type Rehearsal = {
  /** The answer to the next file dialog; null is Cancel. */
  dialog?: string[] | null;
  /** Bytes as Base64, by type. */
  clipboard?: ClipboardCopy;
  /** The user clicks the notice that shows this text. */
  clickNotice?: string;
  /** The first page is asked this question. */
  ask?: string;
};
export type ClipboardCopy = { formats: [type: string, data: string][]; files: string[] };
/** What the application reports. */
export type Rehearsed = {
  /** Where a test program reaches the windows. */
  port?: number;
  /** A file dialog that waits for its answer. */
  asked?: { kind: 'open' | 'save'; title: string; path?: string; several?: boolean; extensions: string[] };
  clipboard?: ClipboardCopy;
  /** An address that the system would have opened. */
  link?: string;
  /** A notice that shows, and one that has been taken away. */
  notice?: Notice & { isGone?: true };
  /** What the page has answered, or why it didn't. */
  answer?: unknown;
};

const report = (news: Rehearsed): void => void process.send?.({ rehearsed: news });

export const reportPort = async (folder: string): Promise<void> => report({ port: await debuggingPort(folder) });

/** The browser writes its port into its folder as soon as it listens. */
export async function debuggingPort(folder: string): Promise<number> {
  for (;;) {
    const text = await readFile(join(folder, 'DevToolsActivePort'), 'utf8').catch(() => '');
    const port = Number(text.split('\n')[0]);
    if (port) return port;
    await wait(10);
  }
}

export function rehearse(
  profile: string,
  first: () => HostWindow,
): Pick<Host, 'dialogs' | 'clipboard' | 'secrets' | 'openLink' | 'notice'> {
  const answers: (string[] | null)[] = [];
  const waiting: ((paths: string[] | null) => void)[] = [];
  let formats = new Map<string, Uint8Array>();
  let files: string[] = [];
  const notices = new Map<string, (isClicked: boolean) => void>();
  // A test program that dies leaves nothing running.
  process.once('disconnect', () => process.exit());
  process.on('message', ({ rehearse: message }: { rehearse?: Rehearsal }) => {
    if (message?.dialog !== undefined) {
      const next = waiting.shift();
      if (next) next(message.dialog);
      else answers.push(message.dialog);
    }
    if (message?.ask) void first().ask(message.ask, undefined).then(tell, tell);
    if (message?.clickNotice) notices.get(message.clickNotice)?.(true);
    if (message?.clipboard) {
      formats = new Map(message.clipboard.formats.map(([type, data]) => [type, Buffer.from(data, 'base64')]));
      files = message.clipboard.files;
    }
  });
  const tell = (answer: unknown): void => report({ answer });
  const answer = (): Promise<string[] | null> =>
    new Promise((resolve) => {
      if (answers.length) resolve(answers.shift()!);
      else waiting.push(resolve);
    });
  const extensions = (filters: FileFilter[]) => filters.flatMap((filter) => filter.extensions);
  const changed = () =>
    report({
      clipboard: {
        formats: [...formats].map(([type, data]) => [type, Buffer.from(data).toString('base64')]),
        files,
      },
    });
  return {
    secrets: userSecrets(fileStore(join(profile, 'key')), profile),
    openLink: async (link) => report({ link }),
    notice(notice, signal) {
      report({ notice });
      return new Promise((resolve) => {
        notices.set(notice.body, resolve);
        signal?.addEventListener('abort', () => {
          report({ notice: { ...notice, isGone: true } });
          resolve(false);
        });
      });
    },
    dialogs: {
      open: ({ title, several, filters }) => {
        report({ asked: { kind: 'open', title, several: several ?? false, extensions: extensions(filters) } });
        return answer();
      },
      save: async ({ title, path, filters }) => {
        report({ asked: { kind: 'save', title, path, extensions: extensions(filters) } });
        return (await answer())?.[0] ?? null;
      },
    },
    clipboard: {
      read: async () => (formats.size ? [new Map(formats)] : []),
      readText: async () => Buffer.from(formats.get('text/plain') ?? '').toString(),
      write: async (written) => {
        formats = new Map([...written].map(([type, data]) => [type, Buffer.from(data)]));
        files = [];
        changed();
      },
      async claim() {
        const claimed = new Map<string, Uint8Array>();
        formats = claimed;
        files = [];
        return async () => formats === claimed;
      },
      readFiles: async () => files,
      writeFile: async (path) => {
        formats = new Map();
        files = [path];
        changed();
      },
    },
  };
}
