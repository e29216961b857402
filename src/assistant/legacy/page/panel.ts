// The earlier panel of the assistant. It opens only where the window says so, and nothing of the application does: this is an
// entry of its own in the build, and src/assistant/legacy can be taken out whole.

import { boardLoaded } from '../../../canvas/page/board/scene.ts';
import { panelLayout } from '../../../chrome/page/panel-layout.ts';
import { fields, isText } from '../../../model/reading.ts';
import { make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { keepKeyboard } from '../../../page/keyboard.ts';
import { laterStyle } from '../../../page/later.ts';
import { toast } from '../../../page/toast.ts';
import { newsChanged, signedIn } from '../../../people/page/news.ts';
import { carryOut } from '../../page/board/carry-out.ts';
import { lookAtBoard } from '../../page/board/context.ts';
import { openWorkbench } from '../../page/board/dock.ts';
import { connectionCards } from './connections/connections.ts';
import { type Conversation, conversationView, type Hands } from './conversation.ts';
import { installAssistantCopy } from './copy.ts';
import { statusLine } from './status.ts';

declare global {
  interface Window {
    __QUILLFEN_LEGACY_ASSISTANT__?: boolean;
  }
}

/**
 * Stands in the default argument of `openAssistant`, so a caller can give other hands.
 */
const boardHands: Hands = {
  context: () => lookAtBoard({ only: 'name' }),
  apply: carryOut,
};

/**
 * Set while a panel is open, which makes a second call of `openAssistant` close it.
 */
let close: (() => void) | undefined;

/** Opens the panel, or closes it. Where the window doesn't ask for it, the assistant of today opens. */
export async function openAssistant(hands = boardHands): Promise<void> {
  if (!window.__QUILLFEN_LEGACY_ASSISTANT__) return openWorkbench();
  if (close) return close();
  const panel = make('section', {
    id: 'ai-panel',
    className: 'vq-panel assistant-legacy',
    ariaLabel: 'Assistant',
    tabIndex: -1,
  });
  // Aborting ends the listener on the document and also tells a `converse` that is still waiting
  // that the panel is gone.
  const listening = new AbortController();
  const { signal } = listening;
  const status = statusLine();
  // Made once for the panel and handed to each conversation, so changing boards doesn't allow a
  // second request beside the first.
  const work = { isAsking: false };
  let conversation: Conversation | undefined;

  const title = make(
    'h2',
    { role: 'button', tabIndex: 0, title: 'AI connection', ariaLabel: 'AI connection' },
    'Assistant',
  );
  const closeButton = iconButton(make('button', { type: 'button' }), 'close', 'Close assistant')!;
  const head = make('header', {}, title, closeButton);
  // The cards can report a change while no conversation exists, hence the `?.`.
  const connections = connectionCards(() => conversation?.draw());
  const main = make('div', { className: 'assistant-room' });
  panel.append(head, connections.element, main, status.element);
  // The `stopPropagation` below is on this same element, so it doesn't keep these listeners from
  // hearing the keys and the copying.
  installAssistantCopy(panel);
  // What is pressed here is nothing for the board.
  for (const type of ['pointerdown', 'keydown', 'keyup', 'paste', 'copy', 'cut'])
    panel.addEventListener(type, (event) => event.stopPropagation());
  keepKeyboard(panel);

  // Numbers the calls of `converse`. If a second board loads while the first is still being looked
  // up, the first finds 2 where it had 1 and gives way, so a slow answer can't replace the newer
  // conversation.
  let boards = 0;
  const converse = async (): Promise<void> => {
    const mine = ++boards;
    // Let go before the wait: until the new board is known, a widget's request is refused and not
    // sent to the old conversation.
    conversation?.dispose();
    conversation = undefined;
    const { boardKey } = (await hands.context()).identity;
    if (signal.aborted || mine !== boards) return;
    const leave = () => void converse();
    conversation = conversationView(boardKey!, { hands, status, connections, work, leave });
    main.replaceChildren(conversation.element);
  };

  // Whoever looks for the assistant's panel finds this one while it is open.
  document.body.prepend(panel);
  let who = signedIn();
  // If nobody was known when the panel opened, the first account that appears is taken as its own
  // and doesn't count as another.
  const isOther = (): boolean => (who ??= signedIn()) !== signedIn();
  // Each entry ends one thing that reaches beyond the panel's elements; `close` calls them all.
  const ends = [
    panelLayout(panel, head, 'assistant'),
    boardLoaded.hear(() => void converse()),
    board.onAssistantProgress((news) => {
      if (!('stage' in news)) return;
      const { stage, loaded = 0, total } = news;
      // Without a total, or with 0, just the stage is shown. With 5 of 8 loaded it reads 63%,
      // rounded from 62.5.
      status.say(total ? `${stage} · ${Math.round((loaded * 100) / total)}%` : stage);
    }),
    newsChanged.hear(() => isOther() && close?.()),
    connections.dispose,
  ];
  // Clears `close` first, so news that arrives while it is at work can't close the panel twice,
  // and the next opening builds a new one.
  close = () => {
    close = undefined;
    listening.abort();
    // What one account has half written is nothing for the next.
    conversation?.dispose(!isOther());
    for (const end of ends) end();
    panel.remove();
  };
  closeButton.addEventListener('click', close);
  title.addEventListener('click', connections.choose);
  // A heading with the role of a button gets no clicks from the keyboard by itself. The default is
  // prevented because Space would scroll.
  title.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    connections.choose();
  });
  // Fills in a message and sends it at once. The detail comes from whoever fires the event, so its
  // fields are checked before they are used.
  panel.addEventListener('assistant-compose-request', async (event) => {
    const { prompt, email, board: sharesBoard } = fields((event as CustomEvent).detail);
    if (!conversation || !isText(prompt)) return;
    conversation.write(prompt, !!sharesBoard);
    status.say('Checking linked accounts…');
    try {
      // Has to be finished before `ask`, which reads `usesMail` while it puts the request
      // together.
      await connections.useMail(!!email);
      await conversation.ask();
    } catch (error) {
      status.showFailure(error, { settings: connections.toggleMail });
    }
  });

  // While this panel is open, widgets ask it.
  document.addEventListener(
    'assistant-widget-request',
    (event) => {
      // Heard in the capture phase and stopped there, so later listeners don't answer as well; the
      // cancelled event shows the sender that somebody took it.
      event.preventDefault();
      event.stopImmediatePropagation();
      if (!conversation?.canSend()) toast('Connect an AI provider or wait for the current request.', true);
      else panel.dispatchEvent(new CustomEvent('assistant-compose-request', { detail: (event as CustomEvent).detail }));
    },
    { capture: true, signal },
  );

  // The panel is in the page and `close` is set before this first wait, so it can be closed while
  // it still loads.
  await laterStyle('assistant-panel');
  // Read before the conversation is built, so that its Send button starts from the known
  // connections.
  await connections.refresh();
  await converse();
  if (!connections.isConnected()) connections.choose();
}
