// Writing to somebody: one person, or several as a group.

import { sentence } from '../../../bridge/bridge.ts';
import { setChildren } from '../../../page/children.ts';
import { make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import { avatar } from '../../../people/page/avatar.ts';
import { openPeopleDialog } from '../../../people/page/dialog.ts';
import { conversations, readInbox } from '../inbox.ts';
import { conversationWanted } from '../state.ts';

/** With the user, a conversation has 20 members. */
const most = 19;
/** In milliseconds, after the last key. */
const pause = 200;

type Person = { readonly id: string; readonly name: string; readonly avatar: string };

/**
 * Builds the dialog and keeps its state in closures: find fills the list, the checkboxes change
 * `chosen`, and draw brings the name field, button and count into line. Submitting creates the
 * conversation, reads the inbox and then announces the conversation as wanted.
 */
export function newMessage(): void {
  // Kept apart from the list shown, so somebody chosen stays chosen when the next search no longer
  // finds him.
  const chosen = new Map<string, Person>();
  // One row per person for the dialog's lifetime, so a checkbox keeps its state when a later
  // search brings the person back.
  const rows = new Map<string, HTMLElement>();
  const search = make('input', { type: 'search', placeholder: 'Find people', ariaLabel: 'Find people' });
  const selection = make('p', { role: 'status' });
  const list = make('div', { className: 'people-checks is-long bc-people' });
  const name = make('input', { type: 'text', maxLength: 100, hidden: true });
  name.placeholder = name.ariaLabel = 'Group name (optional)';
  const start = make('button', { type: 'submit', className: 'primary' });
  const form = make('form', {}, search, selection, list, name, make('footer', {}, start));
  const dialog = openPeopleDialog('New message', 'bc-new');

  let isStarting = false;
  const draw = (): void => {
    name.hidden = chosen.size < 2;
    start.textContent = chosen.size < 2 ? 'Start direct message' : 'Start group message';
    start.disabled = isStarting || !chosen.size;
    selection.textContent = `${chosen.size} selected`;
  };
  const rowOf = (person: Person): HTMLElement => {
    const box = make('input', { type: 'checkbox', checked: chosen.has(person.id) });
    box.addEventListener('change', () => {
      // Unchecking always works, but with 19 chosen a further check is undone at once.
      if (!box.checked) chosen.delete(person.id);
      else if (chosen.size < most) chosen.set(person.id, person);
      else box.checked = false;
      draw();
    });
    return make('label', {}, box, avatar(person), make('span', { dir: 'auto' }, person.name));
  };

  let asked = 0;
  let timer = 0;
  const find = async (): Promise<void> => {
    // Answers may overtake each other. If search 2 is answered before search 1, the late answer
    // finds `asked` at 2 and its own number at 1, and is dropped.
    const mine = ++asked;
    try {
      const { people } = await call(board.direct('people', { q: search.value.trim() }));
      if (mine !== asked || !dialog.isConnected) return;
      for (const person of people) if (!rows.has(person.id)) rows.set(person.id, rowOf(person));
      setChildren(
        list,
        people.map(({ id }) => rows.get(id)!),
      );
    } catch (error) {
      if (mine === asked) selection.textContent = sentence(error);
    }
  };
  search.addEventListener('input', () => {
    clearTimeout(timer);
    timer = window.setTimeout(find, pause);
  });
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    // A second submit while the first is under way would create another conversation.
    if (!chosen.size || isStarting) return;
    isStarting = true;
    draw();
    try {
      const made = await call(board.direct('create', { users: [...chosen.keys()], name: name.value.trim() }));
      // The new conversation is looked up in `conversations`, so the inbox has to be read first.
      await readInbox();
      const conversation = conversations.find(({ id }) => id === made.conversation.id);
      if (!conversation) throw new Error('Conversation unavailable.');
      // Whoever has closed it is writing elsewhere by now.
      if (!dialog.open) return;
      dialog.close();
      conversationWanted.tell(conversation);
    } catch (error) {
      isStarting = false;
      // Must precede the error text, because draw writes the number selected into the same
      // paragraph.
      draw();
      selection.textContent = sentence(error);
    }
  });
  dialog.append(form);
  draw();
  search.focus();
  // The search is still empty, so people are asked for before anything is typed.
  void find();
}
