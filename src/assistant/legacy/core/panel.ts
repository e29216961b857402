// The core's side of the earlier panel. Nothing of it is loaded before the panel asks for something.

import { join } from 'node:path';
import { once } from '../../../model/once.ts';
import type { AssistantCore, EarlierPanel } from '../../core/parts.ts';
import type { PanelActions } from '../requests.ts';
import type { PanelRequests } from './requests.ts';

/**
 * Spelled out here because the handlers are built before requests.ts is imported. The type checks
 * that each name is an action, not that the list is complete: an action left out gets no handler.
 */
const names: readonly (keyof PanelActions)[] = [
  ...(['status', 'models', 'connect', 'configure', 'disconnect'] as const),
  ...(['ask', 'cancel', 'conversation', 'conversation-draft', 'proposal-result'] as const),
];

export function earlierPanel(core: AssistantCore): EarlierPanel {
  // Lets run answer without waiting or loading anything: until the import has finished there is
  // nothing to ask, and it gives undefined.
  let loaded: PanelRequests | undefined;
  const load = once(async () => {
    const { panelRequests } = await import('./requests.ts');
    return (loaded = panelRequests(core, join(core.profile, 'assistant-conversations')));
  });
  const handler = (name: keyof PanelActions) => async (data: never) => (await load()).answer(name, data);
  return {
    handlers: Object.fromEntries(names.map((name) => [name, handler(name)])),
    run: () => loaded?.run(),
  };
}
