// The conversation about one board: its log, the message that is being written, and what comes of it.

import { sentence } from '../../../bridge/bridge.ts';
import { make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { call, telling } from '../../../page/results.ts';
import type { BoardLook } from '../../page/board/context.ts';
import type { Plan } from '../../plan/plan.ts';
import type { Reply } from '../requests.ts';
import type { Connections } from './connections/connections.ts';
import { copyButton } from './copy.ts';
import { executeAssistantPlan, wantsPreview } from './execution.ts';
import { proposal } from './proposal.ts';
import { sectionsOf } from './reply.ts';
import { richText } from './rich-text.ts';
import type { StatusLine } from './status.ts';
import { entry, transcriptView } from './transcript.ts';

/** What the panel is given of the board. */
export type Hands = {
  /**
   * Asked anew at each use, since the open board can change while a conversation lives.
   */
  context(): Promise<BoardLook>;
  /** Carries a plan out as it was meant for the board at that time. */
  apply(plan: Plan, identity: BoardLook['identity']): Promise<unknown>;
};

export type Given = {
  hands: Hands;
  status: StatusLine;
  connections: Connections;
  /** There is one request at a time, whatever board is open. */
  work: { isAsking: boolean };
  /** Another board is open than this conversation is about. */
  leave(): void;
};

/**
 * Taken from what the function returns, so a member added there is in the type as well.
 */
export type Conversation = ReturnType<typeof conversationView>;

const sharing =
  'When enabled, sends board names, note text and item positions to your chosen AI provider. Includes current table columns and rows, searched in pages when needed. Original filenames and asset IDs are included so uploads can be proposed; file bytes and images are not sent to the AI.';

/**
 * Builds the view of one board's conversation, where `id` is the key of that board. `work` and
 * `connections` are shared with the conversations that come before and after it, so a request that
 * is still running for another board locks Send here, too.
 */
export function conversationView(id: string, { hands, status, connections, work, leave }: Given) {
  const log = make('div', { className: 'assistant-log' });
  const prompt = make('textarea', {
    // Else the browser writes down what is in it, not encrypted.
    autocomplete: 'off',
    ...{ placeholder: 'Ask anything, or describe what you want to do…', ariaLabel: 'Message assistant' },
    maxLength: 12_000,
  });
  const includeBoard = make('input', { type: 'checkbox', checked: true });
  const send = iconButton(make('button', { type: 'button', className: 'assistant-send' }), 'send', 'Send (Enter)')!;
  const stop = make('button', { type: 'button', ariaLabel: 'Stop assistant', hidden: true }, 'Stop');
  const element = make(
    'div',
    { className: 'assistant-main' },
    log,
    prompt,
    make(
      'footer',
      { className: 'assistant-footer' },
      make('label', { title: sharing }, includeBoard, 'Use board and table context'),
      stop,
      send,
    ),
  );

  let isLoading = true;
  // Has to run after each change of what it reads. `ask` tests `send.disabled` and not the state
  // behind it, so a missed call would leave the wrong answer there.
  const draw = (): void => {
    send.disabled = isLoading || work.isAsking || !connections.isConnected();
    stop.hidden = !work.isAsking;
  };
  const transcript = transcriptView({ id, log, prompt, includeBoard, onError: status.showFailure });
  // Send stays locked until the stored turns are in the log; else a new message could land among
  // them.
  void transcript.load().then(() => {
    isLoading = false;
    draw();
  });
  draw();

  const isOther = async (): Promise<boolean> => (await hands.context()).identity.boardKey !== id;

  const toEnd = (): void => {
    log.scrollTop = log.scrollHeight;
  };

  // Sends what is in the text box and carries the reply through `show`. Once it has begun, each
  // way out passes the `finally`, so the shared flag can't stay up.
  async function ask(): Promise<void> {
    const message = prompt.value;
    // Enter comes here without the button, so its lock has to be tested again. A message of blanks
    // is left where it is.
    if (send.disabled || !message.trim()) return;
    // Raised and drawn before the first `await`: a second Enter while the board is being looked up
    // finds Send disabled.
    work.isAsking = true;
    // The last request may have been stopped, which left this button disabled.
    stop.disabled = false;
    draw();
    let said: HTMLElement | undefined;
    try {
      const { identity } = await hands.context();
      // Nothing has been shown or sent at this point, and the text box still holds the message
      // when `leave` has the panel turn to the open board.
      if (identity.boardKey !== id) {
        work.isAsking = false;
        leave();
        return;
      }
      prompt.value = '';
      prompt.focus();
      said = entry('user', message);
      log.append(said);
      toEnd();
      // Setting `value` from code fires no `input` event, so the emptied draft is stored by hand.
      // The request doesn't wait for it.
      const draft = { conversationId: id, text: '', includeBoard: includeBoard.checked };
      void board.ai('conversation-draft', draft);
      status.say('Thinking…');
      const isPreview = wantsPreview(message);
      const reply = await call(
        board.ai('ask', {
          ...{ conversationId: id, prompt: message, live: true, preview: isPreview },
          board: includeBoard.checked,
          email: connections.usesMail(),
          boardKey: id,
        }),
      );
      // `identity` is the one read before asking. However long the model takes, and whatever board
      // is open by then, the plan is applied with the board it was asked for.
      await show(reply, message, isPreview, (plan) => hands.apply(plan, identity));
    } catch (error) {
      // The box was emptied on sending. The message returns there unless the user has typed
      // something new meanwhile, which must not be overwritten.
      if (!prompt.value) prompt.value = message;
      // Still undefined if looking up the board failed, as the entry is made after that.
      said?.classList.add('failed');
      status.showFailure(error, { retry: () => void ask(), settings: connections.openFor });
      toEnd();
    } finally {
      work.isAsking = false;
      connections.changed();
    }
  }

  // Shows a reply in one of three ways: its text if there is no plan, a proposal with a button if
  // the user wanted to look first, or else the plan is carried out at once.
  async function show(reply: Reply, message: string, isPreview: boolean, apply: (plan: Plan) => Promise<unknown>) {
    const answer = entry('assistant', ...sectionsOf(reply));
    log.append(answer);
    const { plan, proposalId } = reply;
    // Without a `proposalId` there is nothing to attach an outcome to, so none is recorded.
    const record = proposalId
      ? (outcome: string) => call(board.ai('proposal-result', { conversationId: id, proposalId, outcome }))
      : undefined;
    if (!plan) answer.append(richText(reply.text));
    else if (isPreview)
      answer.append(...proposal({ ...reply, plan }, { status, isAsking: () => work.isAsking, apply, record }));
    else await execute(answer, plan, apply, record, message);
    // Comes after `execute` has ended, so the button stands below the outcome.
    copyButton(answer);
    if (!status.isFailure()) status.say('');
    toEnd();
  }

  // Keeps a failed action inside the answer, with a retry beside it. The error doesn't reach the
  // `catch` of `ask`, so the user's message isn't marked as failed for it.
  async function execute(
    answer: HTMLElement,
    plan: Plan,
    apply: (plan: Plan) => Promise<unknown>,
    record: ((outcome: string) => Promise<unknown>) | undefined,
    message: string,
  ): Promise<void> {
    const result = make('div', {}, 'Working…');
    const retry = make('button', { type: 'button', hidden: true }, 'Retry action');
    // Retrying asks the model again with the same words; the old plan is not applied a second
    // time. As the message goes through the text box, unsent text there has to be dealt with
    // first. If Send is locked just then, `ask` returns and the message stays in the box.
    retry.addEventListener('click', async () => {
      if (prompt.value.trim())
        return status.say('Your unsent message is still here. Send it or clear it before retrying.');
      if (await isOther()) return status.say('Return to the original board before retrying this request.');
      prompt.value = message;
      await ask();
    });
    answer.append(result, retry);
    try {
      const outcome = await executeAssistantPlan({ plan, apply, ...(record && { record }), onProgress: status.say });
      result.replaceChildren(richText(outcome));
      retry.remove();
    } catch (error) {
      result.textContent = sentence(error);
      retry.hidden = false;
    }
    status.say('');
  }

  send.addEventListener('click', () => void ask());
  prompt.addEventListener('keydown', (event) => {
    // Shift+Enter makes a new line, and an Enter that confirms a composed character, as in
    // Japanese input, must not send.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    void ask();
  });
  // Leaves `work.isAsking` alone: that falls in `ask`, once the pending request has ended.
  stop.onclick = telling((text) => status.say(text))(async () => {
    stop.disabled = true;
    await call(board.ai('cancel'));
    status.say('Stopping…');
  });

  return {
    id,
    element,
    draw,
    ask,
    // Read from the button, so it is as fresh as the last `draw`.
    canSend: () => !send.disabled,
    /** Puts a message there in the place of what is half written. */
    write(text: string, sharesBoard: boolean): void {
      prompt.value = text;
      includeBoard.checked = sharesBoard;
      prompt.focus();
    },
    dispose: transcript.dispose,
  };
}
