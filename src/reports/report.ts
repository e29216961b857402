// A report about the application: a bug, or a wish.

import { byteLimit } from '../model/byte-limit.ts';

/** Where the application runs. */
export type Platform = { appVersion: string; platform: string; os: string; arch: string };
export type BugReport = {
  /** The same for every attempt to send it. */
  id: string;
  description: string;
  /** A PNG data address. */
  screenshot: string | null;
};

export const limits = { description: 6000, screenshot: 2_800_000, file: 12 * 1024 * 1024 };
export const noDescription = `Describe what happened (up to ${limits.description.toLocaleString('en')} characters).`;
export const largeImage = `Choose an image under ${byteLimit(limits.file)}.`;

export const isScreenshot = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length <= limits.screenshot &&
  /^data:image\/png;base64,[A-Za-z0-9+/]+=*$/.test(value);

/** What the page may ask the core for. */
export type ReportActions = {
  /** `bytes` is base64 text. Answers a screenshot. */
  image(data: { bytes: string }): string;
  metadata(): Platform;
  /** A screenshot of the application's own window. */
  capture(): string;
  /** The user chooses a file; nothing when he doesn't. */
  choose(): string | null;
  submit(data: BugReport): { id: string };
};
