// The Home window of a running application, whatever it shows: pages of ours, or those of the online service.

import type { Page } from 'playwright-core';
import { type App, until } from './app.ts';

const find = (app: App): Page | undefined =>
  app.pages().find((page) => /localhost\/(home|loading)\/|127\.0\.0\.1/.test(page.url()));

/** It is opened if it isn't there. Its page has loaded by then, so that whatever is pressed there counts. */
export async function homeOf(app: App): Promise<Page> {
  if (!find(app)) await app.page.click('#titlebar .brand');
  const home = await until(() => find(app));
  // A window that gives way to another one never gets there.
  await home.waitForLoadState().catch(() => {});
  return home;
}
