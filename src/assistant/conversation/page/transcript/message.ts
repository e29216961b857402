// One message. Its element lives as long as the message is on screen.

import { setChildren } from '../../../../page/children.ts';
import { make } from '../../../../page/elements.ts';
import { icon } from '../../../../page/icons.ts';
import { pressedOnce } from '../../../../page/results.ts';
import { appendError } from '../../../page/error-copy.ts';
import type { Attachment, Message } from '../../conversation.ts';
import { type ErrorCopy, settled, toolError } from '../../copy.ts';
import { htmlOf } from '../../reply.ts';
import { ask } from '../ask.ts';
import { told } from '../notices.ts';
import { conversation, isBusy, state } from '../state.ts';
import { pictureOf, videoButton } from './attached.ts';
import { drawText, type RichText } from './rich-text.ts';

export type MessageElement = HTMLElement & { draw(message: Message): void };

/**
 * The role picks the way of drawing once, for as long as the element lives. The element stays
 * empty until `draw` is called, which may be repeated with newer versions of the message.
 */
export function messageElement({ role, id }: Message): MessageElement {
  const element = make('div', { className: `message ${role}`, id: `m-${id}` });
  const draw = role === 'tool' ? drawStep : role === 'error' ? drawError : speech(role);
  return Object.assign(element, { draw: (message: Message) => draw(element, message) });
}

type Speech = { text: RichText; files: HTMLElement; actions: HTMLElement };

/**
 * Gives each element a drawing function with its own parts, made at the first draw and kept. Later
 * draws touch only what differs.
 */
function speech(role: 'user' | 'assistant') {
  let parts: Speech | undefined;
  return (element: HTMLElement, message: Message): void => {
    parts ??= partsOf(element, role);
    const { text, files, actions } = parts;
    // Compares the object and not the id, so the message has to be the very one that the state
    // holds. Only the last message of a busy conversation is still coming.
    const isComing = role === 'assistant' && isBusy() && message === conversation()?.messages.at(-1);
    // When a reply ends its text may be the same as before, yet it has to be drawn once more
    // without the mark. `in` binds tighter than `!==`, so the two truth values are compared.
    if (text.drawn?.text !== message.text || isComing !== 'coming' in text.dataset) {
      text.toggleAttribute('data-coming', isComing);
      drawText(text, message.text, isComing);
    }
    const { attachments = [] } = message;
    // Compared by number alone, so pictures and buttons that are there survive each draw.
    if (files.childElementCount !== attachments.length) files.replaceChildren(...attachments.map(attached));
    files.hidden = !attachments.length;
    // A reply without a word or a file yet takes no room.
    element.hidden = !message.text && !attachments.length;
    if (role === 'assistant') drawActions(actions, message);
  };
}

function partsOf(element: HTMLElement, role: 'user' | 'assistant'): Speech {
  const parts = {
    text: make('div', { className: 'said' }),
    files: make('div', { className: 'message-files' }),
    actions: make('div', { className: 'message-actions' }),
  };
  const name = make('span', { className: 'unshown' }, role === 'user' ? 'You' : 'Kestle');
  // The actions are made for both roles and placed for the assistant's alone; `speech` draws them
  // just there.
  element.append(name, parts.text, parts.files, ...(role === 'assistant' ? [parts.actions] : []));
  return parts;
}

/** Pictures side by side, films and the rest below them. */
function attached(attachment: Attachment): HTMLElement {
  if (attachment.kind === 'video') return videoButton(attachment);
  if (attachment.kind === 'image') return pictureOf(attachment);
  return make(
    'span',
    { className: 'attached' },
    icon('file'),
    make('span', { className: 'sign' }, '◇ '),
    attachment.name,
  );
}

/**
 * By the actions element, so that each reply keeps its two buttons from draw to draw. Being weak,
 * the maps don't hold on to elements that are gone.
 */
const buttons = new WeakMap<HTMLElement, { copy: HTMLButtonElement; undo: HTMLButtonElement }>();
/**
 * The message as last drawn. The buttons look here when pressed, and so work with the newest text
 * and not the one they were made with.
 */
const said = new WeakMap<HTMLElement, Message>();

function drawActions(actions: HTMLElement, message: Message): void {
  // The function handed over is first called at a press. By then `said` has been set below.
  const { copy, undo } = buttons.get(actions) ?? makeActions(() => said.get(actions)!);
  buttons.set(actions, { copy, undo });
  said.set(actions, message);
  setChildren(actions, offers('undo', message) ? [undo, copy] : [copy]);
}

function makeActions(message: () => Message) {
  const copy = make('button', { className: 'quiet', type: 'button' }, 'Copy reply');
  const write = async (): Promise<void> => {
    // Read once before the wait, so that the plain text and the HTML come from the same version.
    const { text } = message();
    await copyText(copy, text, htmlOf(text));
  };
  copy.addEventListener('click', told(write));
  const undo = make('button', { className: 'small', type: 'button' }, icon('undo'), 'Undo last app change');
  undo.onclick = told(async () => {
    // Both ids are taken at the press. Without either, nothing is asked.
    const [{ requestId }, { current: id }] = [message(), state];
    if (id && requestId) await pressedOnce(undo, () => ask('undo', { id, requestId }));
  });
  return { copy, undo };
}

/** In milliseconds. */
const copiedFor = 2000;

export async function copyText(button: HTMLButtonElement, text: string, html?: string): Promise<void> {
  // Read before the wait, because the label is what gets put back afterwards.
  const label = button.textContent;
  await ask('clipboard', { action: 'write', text, ...(html && { html }) });
  // Pressed again while it says "Copied", it copies once more but leaves the label to the first
  // timer. Otherwise "Copied" would be taken for the label and stay for good.
  if (label === 'Copied') return;
  button.textContent = 'Copied';
  setTimeout(() => (button.textContent = label), copiedFor);
}

/** What can be done about a request is offered once, below the last that was said of it. */
function offers(deed: 'undo' | 'pending', { id, role, requestId }: Message): boolean {
  const { [deed]: request, messages = [] } = conversation() ?? {};
  // The conversation has to name this very request for the deed, and nothing may be running in it.
  if (!requestId || request?.requestId !== requestId || isBusy()) return false;
  // If a request has two replies, only the later one offers to undo. Errors are looked up among
  // errors, so a reply that follows doesn't take the offer from them.
  return messages.findLast((each) => each.role === role && each.requestId === requestId)?.id === id;
}

/** In characters. All of a long result is in its details. */
const longestResult = 300;

/**
 * Built anew at each draw, unlike speech and errors. The activity group calls it only for steps
 * that changed.
 */
function drawStep(element: HTMLElement, message: Message): void {
  const { text, status = 'completed', result, attachments = [] } = message;
  const outcome = make('div', { className: 'outcome one-line' });
  if (result) {
    const copy = toolError(message);
    const isLong = copy.text.length > longestResult;
    // A text of 450 characters shows its first 300. The details are the ones that the copy has, or
    // else the whole result.
    appendError(outcome, isLong ? { text: copy.text.slice(0, longestResult), details: copy.details || result } : copy);
  }
  element.dataset['status'] = status;
  // The details are moved out of the outcome and stand after it, since an element can be in one
  // place only. The outcome itself is kept to one line.
  element.replaceChildren(
    make('div', { dir: 'auto' }, `${text} · ${status}`),
    ...(result ? [outcome, ...outcome.querySelectorAll('details')] : []),
    ...attachments.flatMap((each) => (each.kind === 'text' ? [] : [pictureOf(each)])),
  );
}

/**
 * `told` is the text and details last written into `copy`, by which `drawError` sees whether to
 * write again.
 */
type ErrorParts = { told: string; copy: HTMLElement; resume: HTMLButtonElement };
const errors = new WeakMap<HTMLElement, ErrorParts>();

function drawError(element: HTMLElement, message: Message): void {
  const parts = errors.get(element) ?? errorParts(element, message);
  // While the task can still be resumed the error stands as given, with the button; after that it
  // is put in its settled form.
  const isOpen = offers('pending', message);
  const given: ErrorCopy = message.presentation ?? toolError(message);
  const copy = isOpen ? given : settled(given);
  const said = `${copy.text}\n${copy.details}`;
  // Written again, the details would fold.
  if (parts.told !== said) appendError(parts.copy, copy);
  // Starts out empty and is compared with a string that has at least a line break, so the first
  // draw writes in any case.
  parts.told = said;
  parts.resume.hidden = !isOpen;
}

/**
 * Made once for each element and stored here, so the pictures are those of the first message
 * drawn.
 */
function errorParts(element: HTMLElement, { attachments = [] }: Message): ErrorParts {
  const goOn = told(async () => {
    // Takes the conversation on screen at the press, not the one from when the button was made.
    if (state.current) await ask('resume', { id: state.current, contextMode: 'automatic' });
  });
  const resume = make('button', { className: 'small', type: 'button', onclick: goOn }, 'Resume pending task');
  const parts = { told: '', copy: make('div'), resume };
  const pictures = attachments.flatMap((each) => (each.kind === 'text' ? [] : [pictureOf(each)]));
  element.append(icon('alert'), parts.copy, ...pictures, resume);
  errors.set(element, parts);
  return parts;
}
