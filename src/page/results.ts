// How failures reach the user: a handler that fails shows its sentence in a toast, and an answer of the
// core that says no becomes a failure again.

import { type Result, sentence } from '../bridge/bridge.ts';
import { toast } from './toast.ts';

export async function call<T>(answer: Promise<Result<T>>): Promise<T> {
  const result = await answer;
  if (result.ok) return result.value;
  const { ok, error, ...more } = result;
  throw Object.assign(new Error(error), more);
}

/** Makes handlers whose failure, now or later, is told to the user instead of thrown. */
export const telling =
  (tell: (sentence: string, error: unknown) => void) =>
  <A extends unknown[]>(work: (...args: A) => unknown) =>
  async (...args: A): Promise<void> => {
    try {
      await work(...args);
    } catch (error) {
      console.error(error);
      tell(sentence(error), error);
    }
  };

/** A handler whose failure stands in a toast. */
export const run = telling((text) => toast(text, true));

/** Does what a button asks for, which can't be pressed again meanwhile. */
export async function pressedOnce(button: { disabled: boolean }, work: () => unknown): Promise<void> {
  button.disabled = true;
  try {
    await work();
  } finally {
    button.disabled = false;
  }
}

/** Does what was asked for. `say` shows why it fails, until the next try. Answers whether all went well. */
export async function attempt(say: (sentence: string) => void, work: () => unknown): Promise<boolean> {
  say('');
  try {
    await work();
    return true;
  } catch (error) {
    say(sentence(error));
    return false;
  }
}
