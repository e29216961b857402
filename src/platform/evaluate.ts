import type { Devtools } from './devtools.ts';

type Ask = {
  /** In milliseconds; without a limit, for ever. */
  longest?: number | undefined;
  /** The page may do what else takes a press of the user's. */
  userGesture?: boolean;
  /** In a world of the page's other than its own. */
  contextId?: number;
};

/** Runs a script in a page and awaits its promise. Fails with the page's sentence. */
export async function evaluate(
  devtools: Devtools,
  session: string,
  expression: string,
  { longest, ...more }: Ask = {},
): Promise<unknown> {
  const asked = { expression, awaitPromise: true, returnByValue: true, ...more };
  const { result, exceptionDetails } = await devtools.send('Runtime.evaluate', asked, session, longest);
  if (exceptionDetails)
    throw new Error(plainSentence(exceptionDetails.exception?.description ?? exceptionDetails.text));
  return result.value;
}

/** Without the error's name and stack. */
function plainSentence(description: string): string {
  return description.split('\n    at ')[0]!.replace(/^(Uncaught \(in promise\) )?\w*Error: /, '');
}
