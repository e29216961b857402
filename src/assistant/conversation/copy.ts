// The words of a conversation that are no reply: what the assistant is doing, and what went wrong.

import { fields, isText, readJson } from '../../model/reading.ts';

export const progress = {
  compact: 'Making room to continue…',
  fallback: 'Trying Orvik for the remaining work…',
} as const;

/** Over the steps of one request. */
export function activityLabel({ working, failed }: { working?: boolean; failed?: boolean }): string {
  if (working) return 'Working…';
  return failed ? 'Activity · needs attention' : 'Activity';
}

/** One or two sentences for the user, and what to unfold beneath them; empty if there is no more to tell. */
export type ErrorCopy = { text: string; details: string };

export type Failure = {
  message?: string;
  kind?: 'action' | 'request' | 'stopped' | 'disconnected' | 'local-connection' | 'no-reply' | 'limit';
  /** In the manner of HTTP. */
  status?: number;
  code?: string;
  /** The request can be resumed. */
  pending?: boolean;
};

export function errorCopy(failure: Failure): ErrorCopy {
  const message = failure.message || 'No error details were returned.';
  const text = wording(failure, message.split(/\r?\n/, 1)[0]!);
  const isMore = message !== text || failure.code || failure.status;
  return { text, details: isMore ? details(message, failure) : '' };
}

function wording({ kind = 'action', status, pending }: Failure, message: string): string {
  const hint = pending
    ? 'Use Resume to continue the unfinished work.'
    : 'Try again; if it keeps failing, reopen Assistant.';
  if (kind === 'stopped') return `Stopped.${pending ? ' Use Resume when you’re ready to continue.' : ''}`;
  if (kind === 'disconnected') return 'Assistant disconnected. Reconnect to continue.';
  if (kind === 'local-connection') return 'I couldn’t reach Assistant. Reopen it and try again.';
  if (kind === 'no-reply') return `The Assistant stopped without an answer. ${hint}`;
  if (kind === 'limit') return `This request reached its safety limit. ${hint}`;
  if (status === 401) return 'Sign in again to continue.';
  if (status === 403) return `${message} Check access and the Assistant allowance in Settings.`;
  if (status === 429)
    return `The Assistant is temporarily unavailable or has reached an allowance limit. Check Settings or try again shortly.${pending ? ' Then use Resume.' : ''}`;
  if (kind === 'request') return `I couldn’t finish this request. ${hint}`;
  return pending ? `${message} ${hint}` : message;
}

/** Once there is nothing left to resume. */
export const settled = ({ text, details }: ErrorCopy): ErrorCopy => ({
  text: text.replace(/ (?:Use|Then use) Resume[^.]*\./, ''),
  details,
});

const details = (message: string, { code, status }: Failure) =>
  [message, ...(code ? [`Code: ${code}`] : []), ...(status ? [`HTTP status: ${status}`] : [])].join('\n');

/** A step of the assistant, or an error, as the conversation holds it. */
export type ToolMessage = { text?: string; result?: string; errorStatus?: number; errorCode?: string };

export function toolError({ text, result, errorStatus, errorCode }: ToolMessage): ErrorCopy {
  const failure = { status: errorStatus, code: errorCode };
  const given = errorIn(result);
  const error =
    (result && errorCode && ofModel[errorCode]) || (isForModel.test(given?.split(': ')[0] ?? '') ? otherWay : given);
  if (!error) return errorCopy({ ...failure, message: result || text });
  return { text: errorCopy({ ...failure, message: error }).text, details: details(result!, failure) };
}

/** Refusals that speak to the model, as the user reads them. */
const ofModel: Readonly<Record<string, string>> = {
  BOARD_AUTHORIZATION_REQUIRED:
    'Kestle changes another board only when you ask for it. Say which board you mean, or open the one from before.',
  SOURCE_AUTHORIZATION_REQUIRED: 'Kestle reads your accounts and other boards only when you ask for it.',
  DECLINED: 'You declined this.',
  PAUSED: 'You have paused changes by Kestle. In its settings you can let it go on.',
  UNCERTAIN: 'This may have been done before. Kestle looks at the board before it tries again.',
  STALE_TARGET: 'Somebody has changed this meanwhile. Kestle left it as it is, and looks again first.',
  HANDS_ON: 'Somebody was in the middle of an edit. Kestle left the board as it is.',
  NOT_YOURS: 'The last step on the board was yours. Kestle left it as it is.',
  NEEDS_DESTINATION: 'Kestle doesn’t know where to. Say the place as x and y, or how things are to be arranged.',
  NARROW_SCOPE: 'This is more than a quick change. Kestle goes on with its main model.',
};

const otherWay = 'This try didn’t fit, and changed nothing. Kestle looks for another way.';

/** Sentences that tell a model how to call its tools: they name ids, arguments or other tools, or order it to look again. Behind a colon stand names of the user's. */
const isForModel =
  /\b(IDs?|JSON|Inspect|Retry|retry|Call|Supply|Bind|Invalid|Unsupported|Unknown|separately|[a-z]+(?:_[a-z]+)+|[a-z]+[A-Z]\w*)\b|^(?:Choose (?:an? )?(?:current|editable|exact|existing|stacking)|Apply|Reorder|Select an?) /;

/** The sentence in a result such as `{"error":"Choose a timestamp."}`. */
function errorIn(result?: string): string | undefined {
  const error = fields(readJson(result))['error'];
  return isText(error) ? error : undefined;
}
