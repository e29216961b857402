// The core's side of the earlier panel. Nothing of it is loaded before the panel asks for something.

import { join } from 'node:path';
import type { AssistantCore, EarlierPanel } from '../../core/parts.ts';
import type { PanelActions } from '../requests.ts';
import type { PanelRequests } from './requests.ts';

const names: readonly (keyof PanelActions)[] = [
  ...(['status', 'models', 'connect', 'configure', 'disconnect'] as const),
  ...(['ask', 'cancel', 'conversation', 'conversation-draft', 'proposal-result'] as const),
];

export function earlierPanel(core: AssistantCore): EarlierPanel {
  let loading: Promise<PanelRequests> | undefined;
  let loaded: PanelRequests | undefined;
  const load = (): Promise<PanelRequests> => {
    loading ??= import('./requests.ts').then(
      ({ panelRequests }) => (loaded = panelRequests(core, join(core.profile, 'assistant-conversations'))),
    );
    return loading;
  };
  const handler = (name: keyof PanelActions) => async (data: never) => (await load()).answer(name, data);
  return {
    handlers: Object.fromEntries(names.map((name) => [name, handler(name)])),
    run: () => loaded?.run(),
  };
}
