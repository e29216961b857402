// The banner above the conversation, and the line below the composer.

import { byId, make, update } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { telling } from '../../../page/results.ts';
import { appendError } from '../../page/error-copy.ts';
import { type ErrorCopy, errorCopy, type Failure } from '../copy.ts';
import { ask } from './ask.ts';
import { conversation, isBusy, state, whenChanged } from './state.ts';

export const copyOf = (error: unknown): ErrorCopy => {
  const { message, kind, status, code } = error as Failure;
  return errorCopy({ message, kind, status, code } as Failure);
};

let notice: string | ErrorCopy = '';

/** The core was away, or no longer knew the user. */
let isOfLine = false;

/** Shows a failure, or a text; an empty one takes it away. */
export function notify(value: unknown): void {
  notice = typeof value === 'string' ? value : copyOf(value);
  const { kind, status } = Object(value) as Failure;
  isOfLine = kind === 'local-connection' || status === 401;
  draw();
}

/** The core answers again. */
export function forgetLine(): void {
  if (isOfLine) notify('');
}

/** A handler whose failure stands in the banner. */
export const told = telling((_, error) => notify(error));

/** What keeps the assistant from working, as long as it does. The conversation may have said it already. */
function standing(): string | undefined {
  const { connection, chat } = state;
  if (connection.sceneError) return connection.sceneError;
  const missing = Object.values(chat).some(({ connected }) => connected) ? undefined : connection.allowance?.missing;
  const last = conversation()?.messages.at(-1);
  return missing && last?.role === 'error' && last.text.includes(missing) ? undefined : missing;
}

const damaged = 'Assistant history could not be opened. The existing copy has been preserved.';

let shown: string | undefined;

function draw(): void {
  const banner = byId('banner');
  const { isDamaged } = state;
  const now = notice || standing() || (isDamaged ? damaged : '');
  const key = JSON.stringify([now, isDamaged]);
  if (key === shown) return;
  shown = key;
  banner.hidden = !now;
  const text = make('div');
  appendError(text, typeof now === 'string' ? { text: now, details: '' } : now);
  banner.replaceChildren(...(notice && typeof notice === 'string' ? [] : [icon('alert')]), text);
  if (!isDamaged) return;
  const begin = told(async () => {
    await ask('begin-anew', {});
    notify('');
  });
  banner.append(make('button', { type: 'button', className: 'small', onclick: begin }, 'Begin anew'));
}

function drawStatus(): void {
  const { isReached, isDamaged, progress, preferences } = state;
  const idle = preferences.basic ? 'Basic text · app actions unavailable' : '';
  const text = isReached ? (isBusy() ? progress || 'Working…' : idle) : isDamaged ? '' : 'Reconnecting…';
  const line = byId('status');
  update(line, { textContent: text });
}

export function installNotices(): void {
  whenChanged(draw);
  whenChanged(drawStatus);
}
