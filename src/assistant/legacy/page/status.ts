// The line at the panel's end: what is being done, or why it failed and which button helps.

import { sentence } from '../../../bridge/bridge.ts';
import { fields } from '../../../model/reading.ts';
import { make } from '../../../page/elements.ts';
import type { AssistantFailure } from '../../failure.ts';

export type Help = {
  retry?: () => void;
  /** Opens the connection that the failure is about. */
  settings?: (action: string) => void;
  /** The board may have been changed in part. */
  apply?: boolean;
};

export type StatusLine = ReturnType<typeof statusLine>;

export function statusLine() {
  const element = make('div', { className: 'assistant-status', role: 'status' });
  return {
    element,
    isFailure: () => element.classList.contains('failed'),
    say(text: string): void {
      element.classList.remove('failed');
      element.textContent = text;
    },
    showFailure(error: unknown, help: Help = {}): void {
      element.classList.add('failed');
      element.replaceChildren(failureBox(error, help));
    },
  };
}

function failureBox(error: unknown, { retry, settings, apply = false }: Help): HTMLElement {
  const { title, message, next, action, details } = (fields(error)['failure'] ?? {
    title: 'This step could not finish',
    message: sentence(error),
    next: apply
      ? 'Check the import or transfer report for any files already completed before retrying.'
      : 'Your prompt is still here. Try again or use a smaller request.',
  }) as Partial<AssistantFailure>;
  const box = make('div', { role: 'alert' }, make('strong', {}, title!), make('p', {}, message!), make('p', {}, next!));
  if (action === 'retry' && retry) box.append(make('button', { type: 'button', onclick: retry }, 'Try again'));
  if (action?.endsWith('-settings') && settings)
    box.append(make('button', { type: 'button', onclick: () => settings(action) }, 'Open connection settings'));
  if (details) box.append(folded('Technical details', [details]));
  return box;
}

/** Something that is unfolded by whoever wants to know. */
export function folded(title: string, texts: readonly string[], open = false): HTMLElement {
  return make('details', { open }, make('summary', {}, title), ...texts.map((text) => make('p', {}, text)));
}
