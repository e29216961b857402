// The Codex tool asks a model by itself, and calls the assistant's tools through a bridge. It is started for one request
// and keeps nothing: the conversation is ours, and the bridge's token says whose call it is.

import { type Fields, fields } from '../../../../model/reading.ts';
import { approvalResult, codexPolicy, requestKind } from '../../approvals.ts';
import { inputOf } from '../model-input.ts';
import type { Questions } from '../questions.ts';
import { Codex, type CodexSetting } from './codex-tool.ts';
import type { Model } from './model.ts';

/** What else it would offer to its model. */
const unwanted = ['apps', 'goals', 'multi_agent', 'plugins', 'view_image'];

export const codexModel = (setting: CodexSetting, { ask }: Pick<Questions, 'ask'>): Model => ({
  async answer(run, { instructions, input }, say) {
    const { signal } = run.controller;
    let end!: { resolve(): void; reject(error: unknown): void };
    const ended = new Promise<void>((resolve, reject) => (end = { resolve, reject }));
    // It may end while we still wait for something else.
    ended.catch(() => {});
    const texts = new Map<string, string>();
    let threadId: unknown;

    const client = new Codex({
      ...setting,
      token: run.token,
      onEvent({ method, params = {} }) {
        if (method === 'backend/disconnected')
          end.reject(Object.assign(new Error('Codex ended.'), { kind: 'disconnected' }));
        // Helpers of the model have threads of their own.
        if (!threadId || params['threadId'] !== threadId) return;
        if (method === 'item/agentMessage/delta') {
          const id = String(params['itemId']);
          texts.set(id, (texts.get(id) ?? '') + params['delta']);
          say(texts.get(id)!, id);
        }
        if (method === 'item/completed') {
          const { type, id, text } = fields(params['item']);
          if (type !== 'agentMessage') return;
          texts.delete(String(id));
          say(String(text), String(id));
          // In its place among the calls that came meanwhile.
          const content = [{ type: 'output_text', text }];
          inputOf(run.session).push({ type: 'message', role: 'assistant', content });
        }
        // It asks its model again, which begins a new message.
        if (method === 'error' && params['willRetry']) for (const id of texts.keys()) say('', id);
        if (method === 'turn/completed') {
          const { status, error } = fields(params['turn']);
          if (status === 'completed') return end.resolve();
          const { message = 'Codex stopped.' } = fields(error);
          end.reject(Object.assign(new Error(String(message)), { status: statusIn(error) }));
        }
      },
      async onRequest(request) {
        const kind = requestKind(request);
        if (!kind) return client.refuse(request.id);
        const { message, reason } = fields(request.params);
        const title = String(message ?? reason ?? 'Codex needs your answer');
        const card = { kind, title, details: request.params };
        await ask(run, card, (answer) => approvalResult({ kind, request }, answer)).then(
          (result) => client.reply(request.id, result),
          // The user has stopped the request, and with it the tool.
          () => {},
        );
      },
    });
    const stop = () => {
      // The process takes two seconds to end.
      end.reject(signal.reason);
      client.close();
    };
    signal.addEventListener('abort', stop);
    try {
      await client.start();
      const { config } = await client.rpc('config/read', {});
      // The user's own servers are started beside ours. One with a point in its name can't be switched off.
      const others = Object.keys(fields(fields(config)['mcp_servers'])).filter(
        (name) => name !== 'quillfen' && !name.includes('.'),
      );
      // The user's own mode counts where the tools are called, for all models alike.
      const { approvalPolicy, approvalsReviewer, sandbox } = codexPolicy('automatic');
      const { thread } = await client.rpc('thread/start', {
        ephemeral: true,
        // No files, patches and commands, whatever the model is offered.
        environments: [],
        ...{ approvalPolicy, approvalsReviewer, sandbox },
        baseInstructions: instructions,
        developerInstructions: 'The app’s tools are those of mcp__quillfen. Use no others.',
        // Dotted keys: a whole table would take the place of that of the command line, and bring the shell back.
        config: {
          'mcp_servers.quillfen.tool_timeout_sec': 7200,
          ...Object.fromEntries(others.map((name) => [`mcp_servers.${name}.enabled`, false])),
          ...Object.fromEntries(unwanted.map((name) => [`features.${name}`, false])),
        },
      });
      threadId = fields(thread)['id'];
      await client.rpc('thread/inject_items', { threadId, items: input.map(asCodexItem) });
      await client.rpc('turn/start', { threadId, input: [] });
      await ended;
      return [];
    } finally {
      signal.removeEventListener('abort', stop);
      client.close();
    }
  },
});

/** Codex wants what the interface itself would take in a shorter form. */
function asCodexItem(item: Fields): Fields {
  const { type, role, content } = item;
  if (type === 'function_call') return { ...item, namespace: 'mcp__quillfen' };
  if (type && type !== 'message') return item;
  const parts = typeof content === 'string' ? [{ type: 'input_text', text: content }] : content;
  return { type: 'message', role, content: parts };
}

const statusIn = (error: unknown): number | undefined =>
  Number(/"httpStatusCode":(\d+)/.exec(JSON.stringify(error) ?? '')?.[1]) || undefined;

/**
 * Has the user sign in to the tool in the browser. Answers once that page has opened; `done` hears when it is over, and
 * until then the tool has to live.
 */
export async function signInToCodex(
  setting: CodexSetting,
  openLink: (address: string) => Promise<void>,
  done: (error?: string) => void,
): Promise<void> {
  const client = new Codex({
    ...setting,
    token: '',
    onEvent({ method, params = {} }) {
      if (method !== 'account/login/completed') return;
      client.close();
      done(params['success'] === false ? String(params['error'] ?? 'Codex sign-in failed.') : undefined);
    },
    onRequest: ({ id }) => client.refuse(id),
  });
  try {
    await client.start();
    const { authUrl } = await client.rpc('account/login/start', { type: 'chatgpt' });
    await openLink(String(authUrl));
  } catch (error) {
    client.close();
    throw error;
  }
  setTimeout(() => client.close(), longestSignIn).unref();
}
/** In milliseconds. */
const longestSignIn = 600_000;
