// The dialog in which a board is hosted for others, or one that others host is joined.

import { sentence } from '../../bridge/bridge.ts';
import { sceneAccess } from '../../canvas/page/board/access.ts';
import { standing } from '../../canvas/page/board/edits.ts';
import { sceneName, thisBoard } from '../../canvas/page/board/scene.ts';
import { future, past, setSteps } from '../../canvas/page/board/steps.ts';
import { saveAll } from '../../canvas/page/commands/autosave.ts';
import { loaded } from '../../canvas/page/commands/load.ts';
import { oneAtATime } from '../../canvas/page/commands/one-at-a-time.ts';
import { saveScene } from '../../canvas/page/commands/save.ts';
import { command } from '../../canvas/page/panels/buttons.ts';
import { refuseField } from '../../chrome/page/field-errors.ts';
import { isolated } from '../../model/isolated.ts';
import { cancelButton, openDialog } from '../../page/dialog.ts';
import { byId, make } from '../../page/elements.ts';
import { dropKeys } from '../../page/hold-keys.ts';
import { call, run } from '../../page/results.ts';
import { keep, kept } from '../../page/storage.ts';
import { toast } from '../../page/toast.ts';
import { largestList, type StoredMedium } from '../wire.ts';
import { begin, installHostedBoard, leave, live, liveChanged, sent } from './hosted-board.ts';

/** Media that the owner may remove, as of the last look at the storage. */
let removable: readonly string[] = [];
/**
 * ownName writes under this key and showSharing reads it, so a name typed once is offered again
 * the next time the dialog opens.
 */
const nameKey = 'shared-board-name';

/**
 * Trimmed, so a field of blanks counts as empty, both for ownName and for wrongField.
 */
const text = (id: string): string => byId<HTMLInputElement>(id).value.trim();

/**
 * Refuses a blank name by throwing, which wrongField then ties to the name field, since that is
 * still empty. The name is kept before the host is asked, so it survives an action that fails
 * later.
 */
function ownName(): string {
  const name = text('collab-name');
  if (!name) throw new Error('Enter your name first.');
  keep(nameKey, name);
  return name;
}

/** What is put on a hosted board later is taken back if no message can hold it. Nothing may go that lay there before. */
function requireHostable(): void {
  const { items, annotations } = standing();
  // With room for the layer that goes along with an item.
  const isTooLarge = (record: object): boolean => new Blob([JSON.stringify(record)]).size > largestList - 4096;
  // Items are looked through first, and drawings only if no item is too large. The size is that of
  // the JSON in UTF-8 bytes, so “é” counts as two.
  const item = items.find(isTooLarge);
  if (!item && !annotations.some(isTooLarge)) return;
  const { name } = (item ?? {}) as { name?: string };
  throw new Error(`${name ? `“${isolated(name)}”` : 'A drawing'} is too large for a hosted board.`);
}

/**
 * Each key is also the end of a button's id, `collab-<key>`, so a new action needs a button in the
 * page. The functions refuse by throwing, and installSharing decides where the message stands.
 */
const actions: Readonly<Record<string, () => Promise<unknown>>> = {
  async host() {
    const user = ownName();
    await loaded();
    requireHostable();
    // Whoever comes back to it later finds it as it is now.
    await saveAll();
    // The answer is null for a board not hosted from here before. `choice` is then null too,
    // matches neither case below, and hosting goes on without a question.
    const people = await call(board.collaborate('known'));
    // An empty list still asks, since an empty array is truthy: the user may have been alone on
    // the board. His own name is left out because the question is about the others.
    const choice = people && (await askWhich(people.filter((name) => name !== user)));
    if (choice === 'cancel') return;
    // Calls the entry itself and not its button: the buttons are disabled while this action runs.
    if (choice === 'again') return actions['resume']!();
    // This and the steps are taken before `begin` changes what is open, for the way back after a
    // refusal.
    const isHere = thisBoard();
    const steps = [past, future] as const;
    const hosted = await begin(() => call(board.collaborate('host', { name: sceneName, user })), true);
    // The board begins empty at the host, and what lies on it follows as an edit. Whether the host
    // took that shows in `live.offline` only after this wait.
    await sent();
    const reason = live?.offline;
    // What a host doesn't take keeps nobody from working on the board alone, and no host at work for nothing.
    if (reason) {
      // A host started for this board alone is ended. One that was there before is merely left, as
      // it may serve other boards.
      await leave(hosted?.isNewHost ? 'stop' : 'leave');
      if (isHere()) setSteps(...steps);
      throw new Error(reason);
    }
    toast('Board hosted. Add an HTTPS address to invite your friend.');
  },
  async join() {
    const name = ownName();
    const isJoined = await begin(() => call(board.collaborate('join', { name, code: text('collab-code') })), false);
    // When the user keeps the open board, no board comes back and the code stays in the field for
    // another try.
    if (isJoined) byId<HTMLInputElement>('collab-code').value = '';
  },
  resume: () => begin(() => call(board.collaborate('resume')), false),
  async invite() {
    const code = byId<HTMLInputElement>('collab-invitation');
    code.value = await call(board.collaborate('invite', { server: text('collab-server'), role: text('collab-role') }));
    // Selected, so that the code can be copied at once. updateLive empties the field when the
    // board is left.
    code.select();
  },
  storage: checkStorage,
  async cleanup() {
    // Sends the ids that showStorage listed last, so what goes is what the user has read. The look
    // at the storage afterwards renews that list.
    const { removed } = await call(board.collaborate('cleanup', removable));
    toast(`Removed ${removed} unused references.`);
    await checkStorage();
  },
  async leave() {
    if (!(await leave('leave'))) return;
    setSteps();
    toast('Left the shared board. This copy can be saved or edited locally.');
  },
  async stop() {
    if (!(await leave('stop'))) return;
    toast('Hosting stopped. Connected users are now offline.');
  },
};

/** The board has been shared from here before, and its people would stay on that one. */
function askWhich(people: readonly string[]): Promise<string> {
  const cancel = cancelButton();
  // The handlers name `dialog` before it is declared. That works because they run on a click, when
  // openDialog has long returned.
  const [anew, again] = (['anew', 'again'] as const).map((value) =>
    make('button', { type: 'button', value, onclick: () => dialog.close(value) }, answers[value]),
  ) as [HTMLButtonElement, HTMLButtonElement];
  again.className = 'primary';
  const who = people.length ? `${people.map(isolated).join(', ')} would not see a new one.` : '';
  const message = `This board has been shared from this computer already. ${who}`.trim();
  const dialog = openDialog(
    'Go on with the shared board?',
    make('p', {}, message),
    make('footer', {}, cancel, anew, again),
  );
  again.focus({ focusVisible: true });
  return new Promise((resolve) => {
    // A dialog closed without one of the two answers, as by Escape, has no return value and counts
    // as “cancel”, so the promise settles in that case too.
    dialog.onclose = () => resolve(dialog.returnValue || 'cancel');
  });
}
/**
 * The keys are the values that `host` compares: “again” resumes, while “anew” matches no case
 * there and goes on to host.
 */
const answers = { anew: 'Share it anew', again: 'Go on' } as const;

/** The field that a refusal is about; one that is about none stands in a toast. */
function wrongField(action: string): string | undefined {
  // Hosting with a blank name points at the name. With a name filled in, a failed `host` has no
  // field and is thrown on, whereas a failed `join` points at the code.
  if (/^(host|join)$/.test(action) && !text('collab-name')) return 'collab-name';
  return { join: 'collab-code', invite: 'collab-server' }[action];
}

export function installSharing(): void {
  installHostedBoard();
  // In the order of the keys of `actions`, on which the pairing by index further down relies.
  const buttons = Object.keys(actions).map((action) => byId<HTMLButtonElement>(`collab-${action}`));
  // One thing at a time: joining and leaving at once would leave nobody knows what.
  const act = oneAtATime(async (action: string) => {
    // All buttons are disabled, not just the one clicked, and `finally` frees them after a failure
    // as well.
    for (const button of buttons) button.disabled = true;
    try {
      await actions[action]!();
    } catch (error) {
      const field = wrongField(action);
      if (!field) throw error;
      // A refusal shown at its field isn't thrown on, so it doesn't appear a second time
      // elsewhere.
      refuseField(byId<HTMLInputElement>(field), sentence(error));
    } finally {
      for (const button of buttons) button.disabled = false;
    }
  });
  for (const [at, action] of Object.keys(actions).entries())
    buttons[at]!.addEventListener('click', () => void run(act)(action));
  // An Enter that ends the composing of a character doesn't join. While an action runs the button
  // is disabled, and `click()` on it does nothing.
  byId('collab-code').addEventListener('keydown', ({ key, isComposing }) => {
    if (key === 'Enter' && !isComposing) byId('collab-join').click();
  });
  byId('collab-save').addEventListener('click', run(saveForTeam));
  liveChanged.hear(updateLive);
  // Sets up the dialog and the menu for the state before the first change is heard.
  updateLive();
  // A board without `sceneAccess` gets the dialog for hosting. One with it has its access managed
  // instead, which is refused to everybody but its owner.
  command('collaborate', () => {
    if (!sceneAccess) return showSharing();
    if (sceneAccess !== 'owner') throw new Error('Ask the board creator to manage access.');
    return dropKeys(call(board.boardAccess()));
  });
}

/** What isn't saved yet can become a team's board instead, for whoever has an account. */
async function offerTeam(): Promise<void> {
  const team = byId('collab-team');
  // Hidden before the question is asked, so an answer from an earlier opening doesn't show
  // meanwhile. A failed question leaves it hidden, and on a live board none is asked.
  team.hidden = true;
  const options = live ? undefined : await call(board.saveBoardOptions()).catch(() => undefined);
  team.hidden = !(options?.needsName && options.cloud);
}

async function saveForTeam(): Promise<void> {
  byId<HTMLDialogElement>('collab-dialog').close();
  await saveScene();
  // `sceneAccess` is read after the save because saving may have changed it. If the user isn't the
  // owner of a team's board by then, nothing more opens.
  if (sceneAccess === 'owner') await dropKeys(call(board.boardAccess()));
}

function showSharing(): void {
  // Not awaited: the dialog opens at once, and the offer appears in it when the answer comes.
  void offerTeam();
  const name = byId<HTMLInputElement>('collab-name');
  // What already stands in the field wins over the name kept from sharing, and that over the one
  // kept from reviewing.
  name.value ||= kept(nameKey) || kept('review-author') || '';
  byId<HTMLDialogElement>('collab-dialog').showModal();
  (live ? byId('collab-close') : name).focus();
}

/** What the dialog and the menu say of the connection. */
function updateLive(): void {
  const isOwner = live?.member.role === 'owner';
  byId('collab-start').hidden = !!live;
  for (const id of ['collab-connected', 'collab-leave']) byId(id).hidden = !live;
  byId('collab-owner').hidden = !isOwner;
  // Depends on where the host runs and not on the role: an owner connected to a host elsewhere
  // can't stop it from here.
  byId('collab-stop').hidden = !live?.hosting;
  const name = byId<HTMLInputElement>('collab-name');
  name.readOnly = !!live;
  if (live) name.value = live.member.name;
  byId('collab-status').textContent = live
    ? `${isolated(live.name)} · ${live.member.role}${live.offline ? ' · Connection lost' : ''}`
    : 'Host a board on this computer, or join an invitation.';
  const people = byId('collab-people');
  people.textContent = (live?.people ?? []).map(({ name, role }) => `${isolated(name)} (${role})`).join(' · ');
  people.hidden = !people.textContent;
  // Without a live board the old invitation goes, and the empty list also clears `removable`, so
  // no ids of the board just left are sent for another.
  if (!live) {
    byId<HTMLInputElement>('collab-invitation').value = '';
    showStorage([]);
  }

  const row = byId('collaborate');
  row.querySelector('.vq-menu-label')!.textContent = live
    ? live.offline
      ? 'Offline'
      : 'Shared board'
    : 'Share board…';
  // A board that has lost its connection keeps its label “Offline” but isn't marked as active.
  row.classList.toggle('active', !!live && !live.offline);
}

async function checkStorage(): Promise<void> {
  showStorage(await call(board.collaborate('storage')));
}

/**
 * Counts 1024 × 1024 bytes as a megabyte: 1,572,864 bytes read “1.5 MB”.
 */
const megabytes = (media: readonly StoredMedium[]): string =>
  `${(media.reduce((sum, { size }) => sum + size, 0) / 1024 ** 2).toFixed(1)} MB`;

function showStorage(media: readonly StoredMedium[]): void {
  const unused = media.filter(({ used }) => !used);
  const eligible = media.filter((medium) => medium.eligible);
  const line = (medium: StoredMedium): string => `${isolated(medium.name)} - ${megabytes([medium])}`;
  // Set together with the report, since `cleanup` sends this list. The report names every eligible
  // medium, while of the largest it shows eight at most.
  removable = eligible.map(({ id }) => id);
  const report = byId('collab-report');
  report.hidden = !live;
  report.textContent = [
    `${megabytes(media)} stored · ${megabytes(unused)} unused`,
    '',
    'Largest references:',
    ...media
      .toSorted((a, b) => b.size - a.size)
      .slice(0, 8)
      .map((medium) => line(medium) + (medium.used ? '' : ' · unused')),
    '',
    'Unused assets eligible for removal (older than 24 hours):',
    ...eligible.map(line),
  ].join('\n');
  byId('collab-cleanup').hidden = live?.member.role !== 'owner' || !eligible.length;
}
