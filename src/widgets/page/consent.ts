// The one way out of a widget: it may ask the assistant for something, and the user decides in a dialog.

import { isolated } from '../../model/isolated.ts';
import { openDialog } from '../../page/dialog.ts';
import { make } from '../../page/elements.ts';
import { isMeant } from '../../page/startle.ts';
import type { FrameMessage, FrameResult } from '../widget.ts';

/** What reaches the assistant, as the detail of the page's event "assistant-widget-request". */
export type AssistantRequest = { prompt: string; email: boolean; board: boolean };

type Answer = Omit<FrameResult, 'type' | 'id'>;

const longestPrompt = 12_000;
const longestId = 100;
/** In milliseconds. */
const pause = 10_000;

export type Consent = {
  /** Answers a widget's request, at once or when the user has decided. Closing the dialog is no answer. */
  ask(message: FrameMessage & { type: 'quillfen-request' }, frame: HTMLIFrameElement): void;
  close(): void;
};

/** For one widget on the board, whose name the dialog shows. */
export function widgetConsent(name: () => string): Consent {
  let dialog: HTMLDialogElement | undefined;
  let last = Number.NEGATIVE_INFINITY;

  return {
    ask({ id, request }, frame) {
      const answer = ({ value, error }: Answer): void => {
        const result: FrameResult = { type: 'quillfen-result', id, value, error };
        frame.contentWindow?.postMessage(result, '*');
      };
      if (dialog || performance.now() - last < pause) {
        answer({ error: 'Wait before starting another request.' });
        return;
      }
      const wanted = readRequest(request);
      if (typeof id !== 'string' || id.length > longestId || !wanted) {
        answer({ error: 'Invalid Assistant request.' });
        return;
      }
      last = performance.now();
      dialog = consentDialog(name(), wanted, (agreed) => answer(agreed ? handOver(wanted, frame) : cancelled));
      dialog.addEventListener('close', () => (dialog = undefined));
    },
    close: () => dialog?.close(),
  };
}

const cancelled: Answer = { error: 'Request cancelled.' };

function readRequest(request: unknown): AssistantRequest | undefined {
  const { prompt, email, board } = Object(request) as Record<string, unknown>;
  if (typeof prompt !== 'string' || !prompt.trim() || prompt.length > longestPrompt) return undefined;
  return { prompt, email: email === true, board: board === true };
}

/** Whoever takes the request cancels the event. Nobody does for accounts that have no assistant. */
function handOver(detail: AssistantRequest, frame: HTMLIFrameElement): Answer {
  if (!frame.isConnected) return { error: 'Widget or board changed.' };
  const event = new CustomEvent('assistant-widget-request', { detail, cancelable: true });
  return document.dispatchEvent(event)
    ? { error: 'Kestle is not enabled for this account.' }
    : { value: { handedOff: true }, error: '' };
}

function consentDialog(
  name: string,
  { prompt, email, board }: AssistantRequest,
  decide: (agreed: boolean) => void,
): HTMLDialogElement {
  const opened = performance.now();
  const choice = (agreed: boolean): Partial<HTMLButtonElement> => ({
    type: 'button',
    onclick(event) {
      if (!isMeant(event, opened)) return;
      decide(agreed);
      dialog.close();
    },
  });
  const uses = `${email ? 'Uses your linked Gmail. ' : ''}${board ? 'Includes this board as context. ' : ''}`;
  const dialog = openDialog(
    { title: `${isolated(name)} wants to use Assistant`, ariaLabel: 'Widget request', className: 'medium' },
    make('blockquote', { className: 'widget-prompt', tabIndex: 0 }, prompt),
    make('p', {}, `${uses}Linked services may be read to prepare a proposal. Board changes and uploads require Apply.`),
    make(
      'footer',
      {},
      make('button', choice(false), 'Cancel'),
      make('button', { ...choice(true), className: 'primary' }, 'Run request'),
    ),
  );
  // It may open while the user types: what is typed must not agree.
  dialog.querySelector('button')!.focus();
  return dialog;
}
