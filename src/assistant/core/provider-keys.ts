// The user's own keys for models, in one encrypted file: one for each provider, and which of them is used.

import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readIfThere, replaceFile } from '../../core/json-file.ts';
import { demand, fields, isList, isObject, isOneOf, isText } from '../../model/reading.ts';
import type { Secrets } from '../../platform/host.ts';

export const providers = ['openai', 'anthropic'] as const;
export type Provider = (typeof providers)[number];
export type ProviderKey = { key?: string; model?: string };

/**
 * The provider is the one in use; the profiles hold a key and model for each provider that has
 * been set up.
 */
type Credentials = { provider?: Provider; profiles: Partial<Record<Provider, ProviderKey>> };

/** Tests play the providers at other addresses. */
export const providerOrigins: Record<Provider, string> = {
  openai: process.env['QUILLFEN_OPENAI'] || 'https://api.openai.com',
  anthropic: process.env['QUILLFEN_ANTHROPIC'] || 'https://api.anthropic.com',
};

export const providerHeaders = (provider: Provider, key: string): Record<string, string> =>
  provider === 'openai' ? { Authorization: `Bearer ${key}` } : { 'x-api-key': key, 'anthropic-version': '2023-06-01' };

const isProvider = (value: unknown): value is Provider => isOneOf(value, providers);
/**
 * An empty text fails the pattern, so callers that allow no model have to check for that
 * themselves.
 */
const isModel = (value: unknown, longest: number): value is string =>
  isText(value, longest) && /^[\w.:-]+$/.test(value);

export type ProviderKeys = ReturnType<typeof providerKeys>;

export function providerKeys(profile: string, secrets: Secrets, fetchOutside: typeof fetch) {
  const file = join(profile, 'ai-credentials.enc');

  // A missing file means that there are no keys yet, but one that can't be decrypted or parsed is
  // an error. Were it taken for empty, the next save would overwrite the keys in it.
  async function load(): Promise<Credentials> {
    demand(await secrets.available(), 'Secure credential storage is unavailable.');
    const data = await readIfThere(file);
    if (!data) return { profiles: {} };
    // Failures of decryption and of parsing both become undefined, so that they end in the same
    // message below.
    const stored = await secrets
      .decrypt(data)
      .then((text) => JSON.parse(text) as unknown)
      .catch(() => undefined);
    demand(isObject(stored), 'AI credentials could not be opened.');
    const { provider, key, model } = stored;
    const profiles = { ...fields(stored['profiles']) } as Credentials['profiles'];
    // Files of old have one key alone.
    if (isProvider(provider) && isText(key) && key) profiles[provider] = { key, ...(isText(model) && { model }) };
    return { profiles, ...(isProvider(provider) && { provider }) };
  }

  async function keep(profiles: Credentials['profiles'], wanted?: Provider): Promise<void> {
    // The wanted provider counts only if it has a profile; otherwise the first one left is used.
    // When OpenAI is disconnected and Anthropic remains, Anthropic takes over.
    const provider = [wanted, ...(Object.keys(profiles) as Provider[])].find((name) => name && profiles[name]);
    // The profile in use is written twice, at the top level and among the profiles. Loading copies
    // the top level over the profile of that provider, so the two have to agree.
    const text = JSON.stringify({ provider, ...(provider && profiles[provider]), profiles });
    await replaceFile(file, await secrets.encrypt(text), 0o600);
  }

  async function disconnect(wanted?: unknown): Promise<void> {
    const { provider, profiles } = await load();
    // Without a known name the provider in use is disconnected.
    const name = isProvider(wanted) ? wanted : provider;
    if (name) delete profiles[name];
    // With the last profile the file goes too; force keeps a file that isn't there from being an
    // error.
    if (Object.keys(profiles).length) await keep(profiles);
    else await rm(file, { force: true });
  }

  return {
    // An unknown provider gets an empty object before the file is even opened. For a known one,
    // errors of loading still reach the caller.
    of: async (provider: string): Promise<ProviderKey> =>
      (isProvider(provider) && (await load()).profiles[provider]) || {},

    /** What the assistant's own page asks for. */
    async save({ provider, key, model, disconnect: isOff }: Record<string, unknown>): Promise<void> {
      demand(isProvider(provider), 'Choose OpenAI or Claude.');
      // Comes before the checks of key and model, which don't matter when the provider is being
      // disconnected.
      if (isOff) return disconnect(provider);
      const { profiles } = await load();
      const known = profiles[provider];
      // What is left empty keeps its stored value, so a new model can be saved without typing the
      // key again. An empty model means that none has been chosen.
      const next = { key: key || known?.key, model: model || known?.model || '' };
      demand(isText(next.key, 2000) && next.key.length >= 15, 'Enter a valid API key.');
      demand(next.model === '' || isModel(next.model, 120), 'Invalid model ID.');
      // Passing the provider as the wanted one also makes it the one in use.
      await keep({ ...profiles, [provider]: next }, provider);
    },

    disconnect,

    async status() {
      const { provider = 'openai', profiles } = await load();
      // Tells whether there is a key, but not the key itself.
      const shown = (name: Provider) => ({ connected: !!profiles[name]?.key, model: profiles[name]?.model ?? '' });
      const { connected, model } = shown(provider);
      return { provider, model, connected, providers: { openai: shown('openai'), anthropic: shown('anthropic') } };
    },

    async connect({ provider, key, model }: Record<string, unknown>): Promise<void> {
      const isKey = isText(key, 500) && key.length >= 20;
      demand(
        isProvider(provider) && isKey && isModel(model, 100),
        'Choose a provider and enter your API key and model.',
      );
      // Replaces this provider's profile whole, unlike save, which fills gaps from the stored one.
      await keep({ ...(await load()).profiles, [provider]: { key, model } }, provider);
    },

    async configure({ provider, model }: Record<string, unknown>): Promise<void> {
      const { profiles } = await load();
      // Only the model can change here; the key has to be stored already.
      const key = isProvider(provider) ? profiles[provider]?.key : undefined;
      demand(isProvider(provider) && !!key, 'Enter an API key to connect this provider.');
      demand(isModel(model, 100), 'Enter a valid model ID.');
      await keep({ ...profiles, [provider]: { key, model } }, provider);
    },

    /** Those that the provider offers for conversations. */
    async models({ provider, key }: Record<string, unknown>): Promise<{ id: string; name: string }[]> {
      const { profiles } = await load();
      demand(isProvider(provider), 'Choose a provider.');
      // A key that was just typed goes before the stored one, so models can be listed before
      // anything is saved.
      const used = isText(key) && key ? key : profiles[provider]?.key;
      demand(!!used, 'Enter an API key to load available models.');
      const answer = await fetchOutside(new URL('/v1/models', providerOrigins[provider]), {
        headers: providerHeaders(provider, used),
        redirect: 'error',
        credentials: 'omit',
        signal: AbortSignal.timeout(20_000),
      });
      demand(answer.ok, 'Models could not be loaded. Check the API key or use Advanced.');
      const { data } = fields(await answer.json());
      // An answer without a list gives no models. For OpenAI the ids are filtered down to
      // conversation models, while those of Anthropic all stay.
      return (isList(data) ? data.map(fields) : [])
        .map(({ id, display_name: name }) => ({
          id: String(id),
          name: isText(name) && name ? name : named(String(id)),
        }))
        .filter(({ id }) => provider === 'anthropic' || isForTalking(id))
        .sort((a, b) => a.name.localeCompare(b.name));
    },
  };
}

/**
 * Turns "gpt-4o" into "GPT-4o"; an id such as "o3" stays as it is.
 */
const named = (id: string) => id.replace(/^gpt-/, 'GPT-');

/**
 * The start of the id must fit and no excluded word may follow: "gpt-4o" and "o3" pass,
 * "gpt-4-turbo" fails the first pattern and "gpt-4o-audio-preview" the second.
 */
const isForTalking = (id: string): boolean =>
  /^(gpt-([5-9]|4\.1|4o)|o[1-9])/.test(id) && !/audio|realtime|transcribe|tts|image|search|embedding|codex/i.test(id);
