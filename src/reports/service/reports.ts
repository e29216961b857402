// Reports of the members, kept as files in the folder "reports" for whoever runs the service: one with the words, and
// beside it the picture.

import { existsSync } from 'node:fs';
import { member } from '../../cloud/service/guards.ts';
import { Pace } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { on, type Subject } from '../../service/subject.ts';
import { isScreenshot, limits, noDescription } from '../report.ts';
import { reportRoutes } from '../routes.ts';

/**
 * These fields only inform, so a wrong type becomes empty text and a long one is cut, without
 * refusing the report.
 */
const short = (value: unknown): string => (typeof value === 'string' ? value.slice(0, 100) : '');

export const reports: Subject = {
  name: 'reports',
  tables: [],
  handlers({ files, now }) {
    const pace = new Pace();
    return [
      on(reportRoutes.send, member, async ({ account, body }) => {
        // 4 MiB leaves room for the longest screenshot, 2,800,000 characters, beside the
        // description.
        const { id, description, screenshot, appVersion, platform, os, arch } = await body(4 * 1024 * 1024);
        // The id becomes a file name, so only hex digits and hyphens may pass, which rules out
        // dots and slashes.
        if (typeof id !== 'string' || !/^[\da-f-]{36}$/i.test(id))
          throw new Refusal(400, 'This report has no valid id.');
        if (typeof description !== 'string' || !description.trim() || description.length > limits.description)
          throw new Refusal(400, noDescription);
        if (screenshot !== null && !isScreenshot(screenshot))
          throw new Refusal(400, 'Screenshot is invalid or too large.');
        const words = `${id}.json`;
        // Sent once more, because the answer was lost.
        if (existsSync(files.path('reports', words))) return { id };
        // Taken after the check for a repeat, so sending a kept report again doesn't count against
        // the member's pace.
        pace.take(account.id, now());
        if (screenshot) {
          const png = Buffer.from(screenshot.slice(screenshot.indexOf(',') + 1), 'base64');
          // The picture goes first because the file with the words marks a report as kept. If this
          // write fails, no such file exists and another try runs through in full.
          await files.put(png, 'reports', `${id}.png`);
        }
        // Name and address come from the account, not from the body, so a sender can't set them.
        const from = { name: account.name, email: account.email, at: new Date(now()).toISOString() };
        const where = { appVersion: short(appVersion), platform: short(platform), os: short(os), arch: short(arch) };
        await files.put(Buffer.from(JSON.stringify({ description, from, ...where }, null, 2)), 'reports', words);
        return { id };
      }),
    ];
  },
};
