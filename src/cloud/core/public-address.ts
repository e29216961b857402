// Where others reach the online service: whoever runs it for a team on this computer goes there by another way.

import { accountRoutes } from '../routes.ts';
import type { Api } from './api.ts';
import { ask } from './ask.ts';

/** While it doesn't answer, the way that this application takes. */
export const publicAddress = (api: Api, origin: () => Promise<string>): Promise<string> =>
  ask(api, accountRoutes.me, {}).then(({ address }) => address || origin(), origin);
