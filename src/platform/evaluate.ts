import type { Devtools } from './devtools.ts';

/** Runs a script in a page and awaits its promise, for at most so many milliseconds. Fails with the page's sentence. */
export async function evaluate(
  devtools: Devtools,
  session: string,
  expression: string,
  longest?: number,
): Promise<unknown> {
  const asked = { expression, awaitPromise: true, returnByValue: true };
  const { result, exceptionDetails } = await devtools.send('Runtime.evaluate', asked, session, longest);
  if (exceptionDetails)
    throw new Error(plainSentence(exceptionDetails.exception?.description ?? exceptionDetails.text));
  return result.value;
}

/** Without the error's name and stack. */
export function plainSentence(description: string): string {
  return description.split('\n    at ')[0]!.replace(/^(Uncaught \(in promise\) )?\w*Error: /, '');
}
