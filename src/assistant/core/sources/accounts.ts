// Links the user's accounts elsewhere to the online service, in the browser, and unlinks them.

import type { Api } from '../../../cloud/core/api.ts';
import { ask } from '../../../cloud/core/ask.ts';
import { demand } from '../../../model/reading.ts';
import { sourceRoutes } from '../../routes.ts';

/** Nothing else is opened, whatever the service says. */
const pages = {
  Gmail: 'https://accounts.google.com/o/oauth2/v2/auth',
  Dropbox: 'https://www.dropbox.com/oauth2/authorize',
};

export type Accounts = ReturnType<typeof accountActions>;

export function accountActions(
  api: Api,
  openLink: (address: string) => Promise<unknown>,
  /** Fails while files are on their way. */
  requireRest: () => void,
) {
  async function open(site: keyof typeof pages, { url }: { url: string }): Promise<void> {
    const { origin, pathname } = URL.canParse(url) ? new URL(url) : {};
    demand(`${origin}${pathname}` === pages[site], `Invalid ${site} authorization address.`);
    await openLink(url);
  }

  return {
    'email-status': () => ask(api, sourceRoutes.mail, {}),
    'email-link': async () => open('Gmail', await ask(api, sourceRoutes.linkMail, {})),
    'email-unlink': () => ask(api, sourceRoutes.unlinkMail, {}),
    'dropbox-status': () => ask(api, sourceRoutes.dropbox, {}),
    'dropbox-link': async () => open('Dropbox', await ask(api, sourceRoutes.linkDropbox, {})),
    async 'dropbox-unlink'() {
      requireRest();
      return ask(api, sourceRoutes.unlinkDropbox, {});
    },
  };
}
