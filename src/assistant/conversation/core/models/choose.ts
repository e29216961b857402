// Which model answers a request: that of the online service, or where it has none, one for which the user has a key. The
// Codex tool brings its own, and has to be asked for.

import { providers } from '../../../core/provider-keys.ts';
import type { ActiveRun, RuntimeOptions } from '../parts.ts';
import type { Questions } from '../questions.ts';
import { codexModel } from './codex.ts';
import { managedModel } from './managed.ts';
import type { Model } from './model.ts';
import { ownKeyModel } from './own-key.ts';

/** `via` names it, so that its thoughts are sent to no other. */
export type ChosenModel = { model: Model; via: string };

export async function chooseModel(
  { managed, getConfig, fetch, store, codex }: RuntimeOptions,
  questions: Questions,
  { owner, mode }: Pick<ActiveRun, 'owner' | 'mode'>,
): Promise<ChosenModel> {
  if (mode === 'codex') return { model: codexModel(codex, questions), via: 'codex' };
  const { configured } = await managed.status();
  if (!configured) {
    const { provider } = (await store.load(owner)).preferences;
    for (const name of [...providers].sort((a, b) => Number(b === provider) - Number(a === provider))) {
      const config = await getConfig(name);
      if (config.key) return { model: ownKeyModel(name, config, fetch), via: `${name}:${config.model}` };
    }
  }
  // Without a model the service says what is missing, and who can set it up.
  return { model: managedModel(managed), via: 'service' };
}
