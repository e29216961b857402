// Asks each model that the owner has named for a first word, and says in a sentence what is wrong.

import { Refusal } from '../../service/refusal.ts';
import type { ModelSettings } from './model.ts';
import { askModel, ModelFailure, type Provider } from './provider.ts';

/** A server of one's own may have to load the model first. */
const patience = 60_000;

/** The least that providers take. */
const question = { input: 'Answer with one word.', max_output_tokens: 16, store: false, stream: false };

export async function tryModel(provider: Provider, { model, kinds }: ModelSettings): Promise<void> {
  const named = [['model', model], ...Object.entries(kinds).map(([kind, { model }]) => [`model ${kind}`, model])];
  const fields = new Map(named.toReversed().flatMap(([field, name]) => (name ? [[name, field!]] : [])));
  await Promise.all(
    [...fields].map(async ([name, field]) => {
      try {
        await askModel(provider, { ...question, model: name }, patience);
      } catch (error) {
        throw error instanceof ModelFailure ? refusalFor(error, provider.key, name!, field!) : error;
      }
    }),
  );
}

function refusalFor({ trouble, message }: ModelFailure, key: string, model: string, field: string): Refusal {
  const [about, sentence] = {
    address: ['address', 'Nobody answers here. Is it the whole address, with its last part, such as /v1?'],
    interface: ['address', 'This address answers, but not as a model does. Quillfen asks at /responses below it.'],
    key: [
      'key',
      key ? 'This key was refused. Copy it again, or make a new one at your provider.' : 'This address asks for a key.',
    ],
    credit: ['key', 'The key is right, but its account has no credit.'],
    model: [field, `There is no model “${model}” at this address. Write it as your provider does.`],
    busy: ['', 'The model is busy. Try again in a moment.'],
    request: ['', `The model refused the first question: ${message}`],
  }[trouble] as [string, string];
  return new Refusal(400, sentence, about ? { about } : {});
}
