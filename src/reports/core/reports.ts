// What the core does for a report: it makes the screenshot, and sends the whole to the online service.

import { readFile, stat } from 'node:fs/promises';
import { release, type } from 'node:os';
import { version } from '../../../package.json';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import type { Handlers } from '../../core/answers.ts';
import { onDrivesOf } from '../../core/drives.ts';
import type { Host, HostWindow } from '../../platform/host.ts';
import { isScreenshot, largeImage, limits, noDescription, type Platform, type ReportActions } from '../report.ts';
import { reportRoutes } from '../routes.ts';
import { screenshotOf } from './screenshot.ts';

/**
 * `canvas` is a function, so each capture or file dialog asks for the window at that moment.
 */
type Parts = { api: Api; dialogs: Host['dialogs']; canvas(): HostWindow };

const platform = (): Platform => ({
  appVersion: version,
  platform: process.platform,
  os: `${type()} ${release()}`,
  arch: process.arch,
});

export function reportActions({ api, dialogs, canvas }: Parts): Handlers<ReportActions> {
  return {
    async image({ bytes }) {
      // 16,777,216 characters of base64 hold 12 MiB, the same as `limits.file`. The pattern is
      // needed because `Buffer.from` skips foreign characters instead of throwing; it also refuses
      // empty text.
      if (typeof bytes !== 'string' || bytes.length > 16_777_216 || !/^[A-Za-z0-9+/=]+$/.test(bytes))
        throw new Error('Invalid image.');
      return screenshotOf(Buffer.from(bytes, 'base64'));
    },
    metadata: async () => platform(),
    capture: async () => screenshotOf(await canvas().capture()),
    async choose() {
      const filters = [{ name: 'Images', extensions: ['png', 'jpg', 'jpeg', 'webp'] }];
      // A dismissed dialog gives no list, so `file` is undefined and the answer is null.
      const [file] = (await dialogs.open({ title: 'Attach screenshot', filters, parent: canvas() })) ?? [];
      if (!file) return null;
      return onDrivesOf([file], async () => {
        // The size is looked up first, so that an oversized file is never read into memory.
        const found = await stat(file);
        if (!found.isFile() || found.size > limits.file) throw new Error(largeImage);
        return screenshotOf(await readFile(file));
      });
    },
    async submit({ id, description, screenshot }) {
      if (typeof description !== 'string' || !description.trim() || description.length > limits.description)
        throw new Error(noDescription);
      // What `screenshotOf` makes fits: 2 MiB become 2,796,204 characters, plus 22 for the prefix,
      // under 2,800,000.
      if (screenshot && !isScreenshot(screenshot)) throw new Error('Screenshot is invalid or too large.');
      // A missing or empty screenshot becomes null, the only value besides a PNG address that the
      // service takes.
      const report = { id, description: description.trim(), screenshot: screenshot || null, ...platform() };
      return ask(api, reportRoutes.send, { body: report });
    },
  };
}
