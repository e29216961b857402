// The assistant's part of the online service: the workspace's model, and what members may ask of it.

import type { Subject } from '../../service/subject.ts';
import { allowanceHandlers, allowanceTables } from './allowance.ts';
import { modelTables } from './model.ts';
import { assistantPages } from './page.ts';
import { isAnswering, responseHandlers, responseTables } from './responses.ts';

export const assistant: Subject = {
  name: 'assistant',
  tables: [...modelTables, ...allowanceTables, ...responseTables],
  handlers: (service) => [...assistantPages(service), ...allowanceHandlers(service), ...responseHandlers(service)],
  isNeeded: isAnswering,
};
