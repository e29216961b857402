// Puts whatever went wrong into the user's terms: what happened, what to do next, and which button helps.

import { fields } from '../model/reading.ts';

/**
 * The fields stay writable because answerRequest adds `completed` and lengthens `message` after
 * describeFailure has built the object. The wording in `title`, `message` and `next` comes from
 * the class that was met, while `details` keeps the words of the error itself.
 */
export type AssistantFailure = {
  code: string;
  title: string;
  message: string;
  next: string;
  /** The button to offer. */
  action: FailureAction;
  /** The request that failed, by its name on the assistant's channel. */
  operation: string;
  /** The original text, without keys and tokens. */
  details: string;
  /** What had been done before, if anything was. */
  completed?: unknown[];
};
/**
 * 'none' goes with classes where a button would not help, such as a request that the user stopped
 * or one that waits for another to finish.
 */
type FailureAction = 'retry' | 'none' | 'ai-settings' | 'gmail-settings' | 'dropbox-settings';

/** An error may carry a `status` in the manner of HTTP, and `provider: 'ai'` if it comes from the model's provider. */
export function describeFailure(
  error: unknown,
  { operation = 'ask', provider = 'AI provider' }: { operation?: string; provider?: string } = {},
): AssistantFailure {
  // Secrets go before the cut: cut first, a key of the form `sk-` could be left too short for its
  // pattern and stay visible. Redaction can also lengthen the text, as "Bearer x" becomes the
  // longer "[redacted]", so cutting last is what holds the limit of 1200.
  const details = withoutSecrets(textOf(error)).slice(0, 1200);
  const { status, provider: origin } = fields(error);
  // The classes are matched against the redacted and shortened text, so words beyond the cut play
  // no part. One class passes this text on as its message, which therefore carries the redaction
  // too.
  const failure = { text: details, status, isOfModel: origin === 'ai', provider };
  // The position in the list decides, not how well a class fits. The last class is met by
  // anything, which is why `find` cannot come back empty and the `!` holds.
  const [code, , title, message, next, action] = classes(failure).find(([, isMet]) => isMet)!;
  const hint = ' Check the import or transfer report for any files already completed before retrying.';
  // These operations may have finished some files before they failed, so a plain retry could
  // repeat them. The hint is added to `next` whatever class was met.
  const isTransfer = ['apply', 'dropbox-upload', 'import-media'].includes(operation);
  return { code, title, message, next: isTransfer ? next + hint : next, action, operation, details };
}

/**
 * Anything can be thrown, so this must yield a text for strings, errors, plain objects and
 * undefined alike, and must not throw itself.
 */
function textOf(error: unknown): string {
  try {
    // `||` rather than `??`, so that an empty message falls back to the error as a whole. A
    // DOMException with the message '' and the name 'TimeoutError' becomes "TimeoutError", which
    // still counts as a timeout.
    return String(fields(error)['message'] || (error ?? ''));
  } catch {
    // Reached for values that cannot be turned into a string, such as `Object.create(null)`. The
    // empty text then ends in the class 'request_failed', unless the status decides otherwise.
    return '';
  }
}

/**
 * The first pattern drops a bearer token or an `sk-` key with ten or more further characters, up
 * to the next space or quote. The second keeps the name of a query parameter and drops its value
 * up to `&` or a space: `?state=1&code=4%2F0&scope=mail` becomes
 * `?state=1&code=[redacted]&scope=mail`.
 */
const withoutSecrets = (text: string): string =>
  text
    .replace(/(Bearer\s+|sk-[\w-]{10,})[^\s"']*/gi, '[redacted]')
    .replace(/([?&](?:token|code|key|secret|access_token|refresh_token)=)[^&\s]*/gi, '$1[redacted]');

/**
 * `status` is unknown because it is read from whatever was thrown. It is compared strictly with
 * numbers, so the string '429' does not count as 429.
 */
type Failure = { text: string; status: unknown; isOfModel: boolean; provider: string };
/**
 * Read by position in describeFailure, and `title`, `message` and `next` are all strings, so the
 * compiler would not notice two of them swapped.
 */
type Class = readonly [
  code: string,
  isMet: boolean,
  title: string,
  message: string,
  next: string,
  action: FailureAction,
];

/** The first that is met holds. Refusals of the board stand above what a service may say in the same words. */
function classes({ text, status, isOfModel, provider }: Failure): Class[] {
  const has = (pattern: RegExp) => pattern.test(text);
  const isGmail = has(/gmail|google/i);
  const isDropbox = has(/dropbox/i);
  // Looks at the text alone. An error that has 401 only as its `status` is not met here; for that,
  // ai_auth asks for the status together with `isOfModel`.
  const isRefusedAccount = has(/link|authorization|permission|expired|reconnect|401|403/i);
  // The model's provider comes first, because its errors may mention Dropbox or Gmail merely as
  // tools. A text that names neither service falls back to the provider as well.
  const service = isOfModel ? provider : isDropbox ? 'Dropbox' : isGmail ? 'Gmail' : provider;
  // All conditions are worked out on each call, and the order settles overlaps. "Several native
  // attempts could not complete. Locked." meets both 'locked' and 'native_incomplete' and is
  // reported as locked. "Gmail quota exceeded (403)" meets both 'service_limit' and
  // 'gmail_connection' and is reported as a limit. A new class belongs above the broader ones that
  // share its words, and 'request_failed' has to stay last.
  return [
    [
      'stopped',
      has(/stopped at your request|^stopped$/i),
      'Assistant stopped',
      'I stopped further work at your request.',
      'Completed changes are preserved. Use Undo if you want to reverse a board edit.',
      'none',
    ],
    [
      'locked',
      // Services also say that they have blocked something.
      has(/(?<!b)locked/i),
      'Some objects are locked',
      'The native board controls blocked an edit to a locked object or its contents.',
      'Unlock the intended objects or ask me to work only on the unlocked ones.',
      'retry',
    ],
    [
      'native_incomplete',
      has(/several native attempts|native action did not respond/i),
      'This action needs attention',
      text,
      'Inspect the current board before retrying. Completed work is preserved.',
      'retry',
    ],
    [
      'tool_configuration',
      has(/invalid schema|invalid_function_parameters|invalid.*tool.*schema/is),
      'Assistant configuration needs a fix',
      'The AI provider rejected an app tool definition. Your request is not the problem.',
      'This needs an app fix; changing or splitting your prompt will not resolve it.',
      'none',
    ],
    [
      'ai_auth',
      has(/invalid_api_key|authentication_error|not accepted|reconnect in settings/i) || (isOfModel && status === 401),
      'Your AI key was not accepted',
      'The AI provider rejected this connection.',
      `Open ${provider} settings and check or replace the API key.`,
      'ai-settings',
    ],
    [
      'model_unavailable',
      has(/model_not_found|invalid model|model.*(not found|does not exist|access)/is),
      'This model is unavailable',
      'Your AI account could not use the selected model.',
      `Open ${provider} settings, refresh the model list and choose an available model.`,
      'ai-settings',
    ],
    [
      'service_limit',
      status === 429 || has(/usage limit|quota|rate.?limit/is),
      `${service} paused this request`,
      `${service} is limiting requests or has no usage credit available.`,
      `Wait and retry. If it continues, check ${service} usage and billing.`,
      'retry',
    ],
    [
      'gmail_connection',
      isGmail && isRefusedAccount,
      'Gmail needs attention',
      'The linked Google account could not authorize this request.',
      'Open Gmail settings, refresh the connection and reconnect if needed.',
      'gmail-settings',
    ],
    [
      'dropbox_connection',
      isDropbox && isRefusedAccount,
      'Dropbox needs attention',
      'The linked Dropbox account could not authorize this request.',
      'Open Dropbox settings and check the account and connection.',
      'dropbox-settings',
    ],
    [
      'original_unavailable',
      has(/selected file is unavailable|ENOENT|original file.*(missing|unavailable)/is),
      'The original file is unavailable',
      'The selected file could not be found on this computer.',
      'Restore or re-import the original file, then prepare the transfer again. The board preview alone cannot be uploaded.',
      'retry',
    ],
    [
      'dropbox_folder',
      has(/path\/not_found|folder.*not found/is),
      'Dropbox folder not found',
      'The requested location could not be found in the linked account. This does not mean the folder is empty.',
      'Check the linked Dropbox account or choose an existing folder. Other email work can continue.',
      'dropbox-settings',
    ],
    [
      'unread_email',
      has(/read the matching emails/i),
      'The email results were not fully read',
      'The Assistant found matches but did not read their contents before preparing its answer.',
      'Retry the request. No file import was applied.',
      'retry',
    ],
    [
      'widget_creation',
      has(/widget.*(proposal|create|button|code)|create.*widget/is),
      'The widget could not be prepared',
      'The Assistant did not return a usable widget button.',
      'Try again. Creating the widget should not read your email or download files.',
      'retry',
    ],
    [
      'proposal_invalid',
      has(/proposal|source IDs|source inventory|file decisions|current source|missing sources|every email attachment/i),
      'The file list could not be verified',
      'I could not verify the files and destinations, so I stopped before making changes.',
      'Retry the request or split it into email summary and file import. Nothing was imported by this failed proposal.',
      'retry',
    ],
    [
      'service_unavailable',
      has(/timeout|timed out|fetch failed|network|temporarily unavailable|could not complete.*(502|503|504)/is),
      'The service did not respond',
      'A network or connected-service problem interrupted the request.',
      'Check your connection and retry. Your prompt is still here.',
      'retry',
    ],
    [
      'request_limit',
      has(/step limit|too large|exceeds one request|more than 200|read limit/i),
      'This task is too large for one request',
      'The Assistant reached the current search or processing limit.',
      'Use a date range or split the project into smaller requests.',
      'retry',
    ],
    [
      'board_changed',
      has(/requested objects|group contents changed|no longer on this board|board.*change/is),
      'The requested objects changed',
      'I stopped because the targets no longer match what I checked.',
      'Retry to read their current state. Unrelated board changes do not normally stop an edit.',
      'retry',
    ],
    [
      'signin',
      has(/sign in|session.*ended/is),
      'Sign in to continue',
      'This request needs a signed-in Quillfen account.',
      'Open Home, sign in and try again.',
      'none',
    ],
    [
      'busy',
      has(/wait for|current.*request/is),
      'Assistant is still working',
      'Another request is still in progress.',
      'Wait for it to finish before starting this request.',
      'none',
    ],
    [
      'request_failed',
      true,
      'Assistant could not finish',
      'The request stopped before it could finish.',
      'Try again. If it keeps failing, try one task at a time.',
      'retry',
    ],
  ];
}
