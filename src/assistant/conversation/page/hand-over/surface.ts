// Moves the conversation between the board and a window of its own. Another page goes on there, and the core hands it
// this one's view: what is written and attached, and where the reader was.

import { byId } from '../../../../page/elements.ts';
import type { ListPlace } from '../../../../page/follow-end.ts';
import { painted } from '../../../../page/frames.ts';
import type { Attachment } from '../../conversation.ts';
import { requireMovable } from '../../view.ts';
import { ask } from '../ask.ts';
import { prompt, saveDraft, showDraft, written } from '../composer/drafts.ts';
import { isPreparing } from '../composer/files.ts';
import { toggleList } from '../conversations.ts';
import { notify } from '../notices.ts';
import { change, conversation, state } from '../state.ts';
import { openActivities } from '../transcript/activity-group.ts';
import { leaveEnd, restorePlace, showLatest, transcriptPlace } from '../transcript/transcript.ts';
import { applyTheme, currentTheme } from './appearance.ts';

type View = {
  current?: string | undefined;
  draft: string;
  attachments: readonly Attachment[];
  theme: Record<string, string>;
  historyOpen: boolean;
  /** In pixels. `place` says the same by a message, which holds in a wider window, too. */
  scroll: number;
  place: ListPlace;
  followLatest: boolean;
  start: number;
  end: number;
  focus: boolean;
  activityOpen: string[];
  sidebarHidden: boolean;
};

declare global {
  /** The core asks for the view before it closes the window. */
  var assistantSurface: { snapshot(): View; compose(prompt: string, email: boolean): void };
}

const mostOpen = 200;
const notYet = 'Wait for the attachment to finish preparing, then move Assistant.';
const classes = document.body.classList;

function snapshot(): View {
  if (isPreparing()) {
    notify(notYet);
    throw new Error('An attachment is still preparing.');
  }
  const { current, attachments } = state;
  const field = prompt();
  const place = transcriptPlace();
  const view: View = {
    ...{ current, attachments, place, theme: currentTheme(), draft: field.value },
    historyOpen: classes.contains('history-open'),
    scroll: byId('transcript').scrollTop,
    followLatest: place.isFollowing,
    start: field.selectionStart,
    end: field.selectionEnd,
    focus: document.activeElement === field,
    activityOpen: [...openActivities].filter((key) => key.startsWith(`${current}:`)).slice(-mostOpen),
    sidebarHidden: classes.contains('sidebar-hidden'),
  };
  try {
    requireMovable(view);
  } catch (error) {
    // Nobody else tells why the window stays when it is to close.
    notify(error);
    throw error;
  }
  return view;
}

export async function moveSurface(action: 'dock' | 'popout'): Promise<void> {
  if (isPreparing()) return notify(notYet);
  await saveDraft();
  await ask('surface', { action, view: snapshot() });
}

/** Shows what the page before this one has left. */
export async function restoreSurface(): Promise<void> {
  const answer = await ask('surface', { action: 'state' });
  const isDetached = answer.detached === true;
  classes.toggle('popout', isDetached);
  if (isDetached) {
    document.title = 'Quillfen · Assistant';
    prompt().focus({ preventScroll: true });
    // Closed at once, the window would take along what is half written. Asked first, the core has it moved to the board.
    addEventListener('beforeunload', (event) => event.preventDefault());
  }
  byId('dockAssistant').hidden = !isDetached;
  for (const id of ['popoutAssistant', 'expandAssistant']) byId(id).hidden = isDetached;
  const view = answer.view as Partial<View> | undefined;
  if (!view || (view.current && !conversation(view.current))) return;
  const { current, activityOpen = [], attachments = [], draft = '', theme, focus, start = 0, end = 0 } = view;
  for (const key of activityOpen) if (typeof key === 'string' && key.startsWith(`${current}:`)) openActivities.add(key);
  change({ current, attachments });
  showDraft();
  const field = prompt();
  field.value = draft;
  written.tell();
  if (theme) applyTheme(theme);
  toggleList(view.historyOpen === true);
  classes.toggle('sidebar-hidden', view.sidebarHidden === true);
  await painted();
  const { followLatest = true, place, scroll = 0 } = view;
  if (followLatest) showLatest();
  else if (place) restorePlace(place);
  else {
    leaveEnd();
    byId('transcript').scrollTop = scroll;
  }
  if (focus || draft) field.focus({ preventScroll: true });
  field.setSelectionRange(start, end);
}

export function installSurface(compose: (prompt: string, email: boolean) => void): void {
  globalThis.assistantSurface = { snapshot, compose };
}
