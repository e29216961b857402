// The assistant's part of the online service: the workspace's model, what members may ask of it, and the accounts elsewhere
// that they let it read.

import type { Subject } from '../../service/subject.ts';
import { allowanceHandlers, allowanceTables } from './allowance.ts';
import { clientTables } from './clients.ts';
import { uploadTables } from './dropbox-uploads.ts';
import { createLinks, linkTables } from './links.ts';
import { modelTables } from './model.ts';
import { assistantPages } from './page.ts';
import { isAnswering, responseHandlers, responseTables } from './responses.ts';
import { sourceHandlers } from './sources.ts';

export const assistant: Subject = {
  name: 'assistant',
  tables: [...modelTables, ...allowanceTables, ...responseTables, ...clientTables, ...linkTables, ...uploadTables],
  handlers(service) {
    const links = createLinks(service);
    return [
      ...assistantPages(service, links),
      ...allowanceHandlers(service),
      ...responseHandlers(service),
      ...sourceHandlers(service, links),
    ];
  },
  tidy: (service) => createLinks(service).tidy(),
  isNeeded: isAnswering,
};
