// Answers what the panel asks. One request to the model at a time; meanwhile the keys stay as they are.

import { randomUUID } from 'node:crypto';
import { Explained } from '../../../bridge/explained.ts';
import type { Handlers } from '../../../core/answers.ts';
import { demand, isText } from '../../../model/reading.ts';
import type { AssistantCore } from '../../core/parts.ts';
import { describeFailure } from '../../failure.ts';
import type { PanelActions } from '../requests.ts';
import { answerRequest, nameOf } from './ask.ts';
import { conversationStore, longestText } from './store.ts';

export type PanelRequests = ReturnType<typeof panelRequests>;

export function panelRequests(core: AssistantCore, folder: string) {
  const { host, keys, native, api, getOwner, tell } = core;
  const store = conversationStore(folder, host.secrets);
  // Set exactly while ask is working. It is the lock for new requests and for the settings, the
  // handle for cancel, and what run reports.
  let active: { id: string; controller: AbortController } | undefined;

  const requireRest = (): void =>
    demand(!active && !core.isTransferring(), 'Wait for the current Assistant request before changing API settings.');
  // The check is made when the action is called, not when it is wrapped, so it sees the request
  // active at that moment.
  const settled =
    <Data, Answer>(change: (data: Data) => Answer) =>
    (data: Data): Answer => {
      requireRest();
      return change(data);
    };

  const handlers: Handlers<PanelActions> = {
    status: keys.status,
    models: keys.models,
    connect: settled(keys.connect),
    configure: settled(keys.configure),
    disconnect: settled((data) => keys.disconnect(data?.provider)),

    async ask(asked) {
      demand(!core.isConversing(), 'The new Assistant is working. Stop it before using the previous Assistant.');
      const { provider } = await keys.status();
      const { key, model = '' } = await keys.of(provider);
      demand(!!key, 'Connect your own AI account first.');
      // Must stay after the awaits above and directly before active is set. With an await in
      // between, two questions asked at once could both find the place free.
      demand(!active && !core.isTransferring(), 'Wait for your current request.');
      const { prompt } = asked;
      demand(isText(prompt, longestText) && !!prompt.trim(), 'The request is too large.');
      const { id, controller } = (active = { id: randomUUID(), controller: new AbortController() });
      // Everything that can fail once active is set belongs inside, getting the imports included;
      // otherwise the panel would stay blocked.
      try {
        return await answerRequest(
          { native, api, store, fetch, imports: await core.getImports(), progress: tell },
          {
            id,
            asked,
            model: { provider, key, model },
            signal: controller.signal,
            getOwner,
          },
        );
      } finally {
        active = undefined;
      }
    },
    // Only signals. The request stays active until ask has ended, so settings and new questions
    // are refused until then. With nothing running, requested is false.
    cancel() {
      active?.controller.abort();
      const message = 'Stopping after the current native operation. Completed work is preserved.';
      return { requested: !!active, message };
    },

    conversation: async ({ conversationId, ...page }) => store.transcript(await getOwner(), conversationId, page),
    'conversation-draft': async ({ conversationId, text, includeBoard }) =>
      store.draft(await getOwner(), conversationId, text, includeBoard),
    'proposal-result': async ({ conversationId, proposalId, outcome }) =>
      store.result(await getOwner(), conversationId, proposalId, outcome),
  };

  return {
    run: () => active?.id,

    // Every failure leaves here as an Explained. One that already is passes unchanged, so its own
    // wording isn't replaced.
    async answer(name: keyof PanelActions, data: never): Promise<unknown> {
      try {
        // Awaited here so that a handler's later rejection also reaches the catch.
        return await (handlers[name] as unknown as (data: never) => unknown)(data);
      } catch (error) {
        if (error instanceof Explained) throw error;
        // Names the provider where it can. If the status fails too, the first error is still
        // described, just without a provider.
        const provider = await keys.status().then(nameOf, () => undefined);
        const failure = describeFailure(error, { operation: name, ...(provider && { provider }) });
        throw new Explained(`${failure.title}. ${failure.message} ${failure.next}`, { failure });
      }
    },
  };
}
