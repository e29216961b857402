// While somebody writes on a team board (a note, a text, a comment), "@" offers its members. Whoever is chosen hears of it.

import { sentence } from '../../../bridge/bridge.ts';
import { canEdit } from '../../../canvas/page/board/access.ts';
import { scene } from '../../../canvas/page/board/scene.ts';
import { reviewId } from '../../../canvas/page/board/shown.ts';
import { insertText } from '../../../canvas/page/text/format.ts';
import { barTools } from '../../../canvas/page/text/format-bar.ts';
import { companions, typing, typingEnded } from '../../../canvas/page/text/typing.ts';
import { isNote } from '../../../canvas/text-style.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import { startOf } from '../../../model/start-of.ts';
import { placeBeside } from '../../../page/floating.ts';
import { uid } from '../../../page/ids.ts';
import { call, run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { membersOf } from '../../../people/page/board-members.ts';
import type { TargetKind } from '../../../people/task.ts';
import { restoreSelection } from '../../../text/page/selection.ts';
import { toggleEmojiPicker } from '../emoji/picker.ts';
import { type MentionField, offerMentions } from './list.ts';

type Context = {
  readonly boardId: string;
  /** The item or drawing that is written on. */
  readonly target: { readonly id: string; readonly name?: string; readonly text?: string } | undefined;
  readonly targetKind: TargetKind;
};

const comments = '#review-text, .review-reply textarea';

function contextOf(field: EventTarget | null): Context | undefined {
  const boardId = liveBoard();
  if (!boardId || !canEdit()) return undefined;
  if (typing && field === typing.editor) {
    const { record } = typing;
    return { boardId, target: record, targetKind: isNote(record) ? 'item' : 'annotation' };
  }
  if (!(field instanceof HTMLTextAreaElement) || !field.matches(comments)) return undefined;
  return { boardId, target: scene.items.find(({ id }) => id === reviewId), targetKind: 'item' };
}

/** What those who are named in a text have been told of it, and how it goes on. */
type Told = { about: string; first: string; text: string; follow: ((text: string) => Promise<unknown>)[] };
/** By its field. */
const told = new Map<EventTarget, Told>();

async function tell({ id }: { id: string }, context: Context, field: MentionField): Promise<void> {
  const { boardId, target, targetKind } = context;
  if (!target) return;
  const task = uid();
  const save = (text: string): Promise<unknown> =>
    call(
      board.chat('task-save', {
        boardId,
        id: task,
        assigneeId: id,
        kind: 'mention',
        title: startOf(target.name || target.text || 'Board mention', 200),
        notes: text.slice(0, 4000),
        priority: 'normal',
        dueDate: '',
        targetId: target.id,
        targetKind,
      }),
    );
  const known = told.get(field) ?? { about: target.id, first: '', text: '', follow: [] };
  known.first = known.text = field.value;
  known.follow.push(save);
  told.set(field, known);
  await save(field.value);
}

/** Names come early in a sentence: whoever is named gets all of it once it is written. */
function ended(field: EventTarget): void {
  const known = told.get(field);
  if (!known || known.text === known.first) return;
  for (const save of known.follow) void run(save)(known.text);
  known.first = known.text;
}

function follow({ target }: Event): void {
  const context = contextOf(target);
  if (!context) return;
  const field = target as MentionField;
  // A comment that has been sent leaves an empty field.
  const known = field.value.trim() && told.get(field);
  if (known) known.text = field.value;
  void offerMentions(field, {
    longest: 50,
    people: () => membersOf(context.boardId),
    write(name, start, end) {
      if (field instanceof HTMLTextAreaElement) {
        field.setRangeText(name, start, end, 'end');
        field.dispatchEvent(new InputEvent('input', { bubbles: true }));
      } else if (field === typing?.editor) {
        restoreSelection(field, start, end);
        typing.editor._insert(name);
      }
      field.focus({ preventScroll: true });
    },
    chosen: run((person) => tell(person, context, field)),
    place: (list) => placeBeside(list, field, { gap: 4 }),
    failed: (error) => toast(sentence(error), true),
  });
}

export function installMentions(): void {
  for (const part of ['.mention-list', '.emoji-picker']) companions.add(part);
  barTools.add({
    icon: 'smile',
    label: 'Insert emoji',
    press: (text, button) => toggleEmojiPicker(button, (emoji) => insertText(text, emoji), { isPlain: true }),
  });
  document.addEventListener('input', follow);
  // A note goes on while somebody looks for an emoji.
  document.addEventListener('focusout', ({ target }) => {
    if (!(target instanceof HTMLTextAreaElement)) return;
    ended(target);
    told.delete(target);
  });
  // Who goes on in the same text has more to say to them.
  typingEnded.hear(({ id }) => {
    for (const [field, { about }] of told) {
      ended(field);
      if (about !== id) told.delete(field);
    }
  });
}
