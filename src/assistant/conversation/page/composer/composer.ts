// The composer: what is written, what goes along with it, and the way to the assistant.

import { startOf } from '../../../../model/start-of.ts';
import { byId } from '../../../../page/elements.ts';
import { nextFrame } from '../../../../page/frames.ts';
import type { Attachment } from '../../conversation.ts';
import { ask } from '../ask.ts';
import { unnamed } from '../conversations.ts';
import { notify, told } from '../notices.ts';
import { amend, change, conversation, isBusy, setBusy, state, whenChanged } from '../state.ts';
import { showLatest } from '../transcript/transcript.ts';
import { drawAttachments } from './attachments.ts';
import { create, created, drafted, draftOf, prompt, replaceDraft, saveDraft, saveLast, written } from './drafts.ts';
import { installFiles, isPreparing } from './files.ts';
import { installAttachMenu } from './menu.ts';

/**
 * Hands the prompt's text and the attachments to the core as one message, then takes out of the
 * composer just what went. `send` serves the user and `sendFor` a widget; both wait for a
 * conversation that is still being made, make one if there is none, and go through `hand`. A
 * change of state redraws the whole composer through `draw`, while typing only refreshes the
 * readiness of the send button.
 */
type Sent = { text: string; attachments: readonly Attachment[]; asks?: boolean; email?: boolean };

async function send(): Promise<void> {
  // Saving a draft may be making a conversation right now. Once that is done `state.current` is
  // set, and the message joins it instead of starting a second one.
  await created();
  if (isPreparing()) return notify('Wait for the video reference to finish preparing.');
  if (isBusy()) return;
  // Kept untrimmed, because `takeOut` matches it against the prompt character by character.
  const written = prompt().value;
  const { attachments } = state;
  const text = written.trim() || (attachments.length ? 'Review the attached reference.' : '');
  if (!text) return;
  const id = state.current ?? (await create());
  await hand(id, { text, attachments });
  await Promise.all([takeOut(id, written), nameAfter(id, text)]);
}

/** What was typed since belongs to the next one. */
async function takeOut(id: string, written: string): Promise<void> {
  const isShown = state.current === id;
  const now = isShown ? prompt().value : draftOf(id);
  // If 'Fix it' was sent and the prompt now holds 'Fix it today', ' today' stays. A text that no
  // longer begins with what was sent is left whole.
  if (!now.startsWith(written)) return;
  if (!isShown) return replaceDraft(id, now.slice(written.length));
  // This fires no input event, so `drafted` doesn't run and the draft has to be saved here.
  prompt().setRangeText('', 0, written.length);
  await saveDraft();
}

/** What was written or added meanwhile stays. */
async function hand(id: string, { text, attachments, asks, email }: Sent): Promise<void> {
  // Set before the request goes out, so that a second press finds it busy. After a success it
  // stays set until the core's events clear it; only a failure clears it here.
  setBusy(id, true);
  try {
    const { basic = false } = state.preferences;
    const way = { mode: 'chat', contextMode: 'automatic' } as const;
    await ask('send', {
      id,
      text,
      basic,
      ...way,
      attachments: [...attachments],
      ...(asks && { asks, email: email === true }),
    });
  } catch (error) {
    setBusy(id, false);
    throw error;
  }
  if (state.current === id) {
    // Compared by identity: what was attached during the request stays, even under the same name.
    change({ attachments: state.attachments.filter((attachment) => !attachments.includes(attachment)) });
    notify('');
    showLatest();
  }
}

async function nameAfter(id: string, text: string): Promise<void> {
  if (conversation(id)?.title !== unnamed) return;
  const title = startOf(text, 55);
  amend(id, { title });
  await ask('rename', { id, title });
}

/**
 * A widget asks, in words that the user has agreed to. What he is writing himself stays as it is, and never comes from a
 * widget: his own words may do more.
 */
export async function sendFor(text: string, email: boolean): Promise<void> {
  await created();
  if (!text.trim()) return;
  // Where `send` returns quietly, this throws, so the caller learns that nothing was sent.
  if (isBusy()) throw new Error('Kestle is still working. Ask again when it has finished.');
  const id = state.current ?? (await create());
  await hand(id, { text, attachments: [], asks: true, email });
  await nameAfter(id, text);
}

function draw(): void {
  const isWorking = isBusy();
  const field = prompt();
  field.disabled = !state.isRestored;
  const [sendButton, stop] = [byId('send'), byId('stop')];
  sendButton.hidden = isWorking;
  stop.hidden = !isWorking;
  readiness.draw();
  drawAttachments();
}

const readiness = {
  draw: () => void byId('send').classList.toggle('ready', prompt().value.trim() !== '' || state.attachments.length > 0),
};

export function installComposer(): void {
  whenChanged(draw);
  written.hear(() => nextFrame(readiness));
  installFiles();
  installAttachMenu();
  const field = prompt();
  field.addEventListener('input', drafted);
  field.addEventListener('keydown', (event) => {
    // Shift+Enter keeps its new line, and an Enter that confirms an input method's composition
    // must not send.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    void told(send)();
  });
  byId('send').addEventListener('click', told(send));
  byId('stop').onclick = told(() => state.current && ask('stop', { id: state.current }));
  for (const suggestion of document.querySelectorAll<HTMLButtonElement>('.suggestion'))
    suggestion.addEventListener('click', () => {
      field.value = suggestion.value;
      field.focus();
      written.tell();
    });
  addEventListener('pagehide', saveLast);
}
