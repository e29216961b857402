// The button in the chat's panel that starts a call with whom one writes to, or joins the one that goes on.

import { context, contextChanged, isOpen, runInChat, showStatus, stateChanged } from '../../chat/page/state.ts';
import { make } from '../../page/elements.ts';
import { icon } from '../../page/icons.ts';
import { call } from '../../page/results.ts';

export function callButton(): HTMLElement {
  const button = make('button', { type: 'button', className: 'bc-call' });
  let isOpening = false;
  let people = 0;

  function draw(): void {
    const isGroup = context?.kind === 'group';
    const isBoard = !!context && !context.kind;
    button.hidden = !context;
    button.disabled = isOpening || isGroup;
    button.classList.toggle('people', isBoard && people > 0);
    const [words, count] = isBoard && people ? ['Join call', ` (${people})`] : ['Start call', ''];
    // Between tabs with their badges there may be room for the icon alone.
    button.ariaLabel = words + count;
    button.replaceChildren(icon('video'), make('span', {}, words), count);
    button.title = isOpening
      ? 'Opening call…'
      : isGroup
        ? 'Group calls are not available yet'
        : isBoard
          ? 'Start or join this board’s video call'
          : 'Start or join call';
  }

  /** On a board, somebody may be in its call already. */
  async function look(): Promise<void> {
    const asked = context;
    if (!asked || asked.kind || !isOpen()) return;
    const { participants } = await call(board.chat('call-status', { boardId: asked.id }));
    if (context?.id !== asked.id) return;
    people = participants.length;
    draw();
  }
  const lookAgain = (): void => void look().catch(() => {});

  button.addEventListener(
    'click',
    runInChat(async () => {
      if (!context) return;
      const { id, kind } = context;
      const opening = 'Opening call…';
      isOpening = true;
      showStatus(opening);
      draw();
      try {
        await call<unknown>(kind ? board.openDirectCall(id) : board.openCall(id));
        showStatus('');
      } finally {
        isOpening = false;
        draw();
      }
    }),
  );
  board.onChatEvent(({ type, boardId }) => {
    if (boardId === context?.id && (type === 'call' || type === 'connected')) lookAgain();
  });
  contextChanged.hear(() => {
    people = 0;
    draw();
    lookAgain();
  });
  stateChanged.hear(lookAgain);
  draw();
  lookAgain();
  return button;
}
