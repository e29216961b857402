// The others on a team board: their faces in the top row, their pointers and what they hold on the board.

import {
  camera,
  cameraMoved,
  centerPoint,
  moveCamera,
  onScreen,
  viewport,
  worldPoint,
} from '../../../canvas/page/board/camera.ts';
import { boardChanged } from '../../../canvas/page/board/edits.ts';
import { boardLeaves, scene } from '../../../canvas/page/board/scene.ts';
import { selected, selectedAnnotations } from '../../../canvas/page/board/selection.ts';
import { assetFocus, isHidden, reviewId, shownChanged } from '../../../canvas/page/board/shown.ts';
import { touched } from '../../../canvas/page/board/touched.ts';
import { liveLoaded } from '../../../canvas/page/commands/load.ts';
import { leaveAssetFocus } from '../../../canvas/page/view/focus.ts';
import { seenBounds } from '../../../canvas/strokes.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import { colorOf } from '../../../cloud/profile.ts';
import { isolated } from '../../../model/isolated.ts';
import { turnedBounds } from '../../../model/rotation.ts';
import type { Annotation, Point, Rect } from '../../../model/scene.ts';
import { sceneIndex } from '../../../model/scene-index.ts';
import { hearAll } from '../../../page/announcement.ts';
import { byId, make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { iconButton } from '../../../page/icons.ts';
import { uid } from '../../../page/ids.ts';
import { call } from '../../../page/results.ts';
import { keep, kept } from '../../../page/storage.ts';
import { ownNames } from '../../../review/page/settings.ts';
import { initials } from '../../../text/initials.ts';
import { longestSelection, type Member, others, type Presence, type Report } from '../../presence.ts';

const sessionId = uid();
/** In milliseconds: between two looks at what has changed here, and between two reports of the same. */
const [pause, longestSilence] = [1100, 10_000];
const switchKey = 'presence-cursors';

/**
 * The board that is reported on. begin sets it, and what comes back later from a call is compared
 * with it first, so that an answer for a board that was left meanwhile changes nothing.
 */
let boardId: string | undefined;
let people: readonly Presence[] = [];
let members: readonly Member[] = [];
let me: string | undefined;
let pointer: Point | null = null;
/**
 * The report that was last answered, as text, and the time of its answer. A failed one is not
 * noted here, so the next look sends it again.
 */
let last = { text: '', at: 0 };
/**
 * One report at a time: while an answer is slow, further looks are skipped and don't queue up.
 */
let isAsking = false;
/** How far the service's clock is ahead of this one, in milliseconds. */
let ahead = 0;

/**
 * During a review or the focus on an asset no pointer is sent and no marks are drawn. The view and
 * the selection are still reported.
 */
const isAlone = (): boolean => !!reviewId || !!assetFocus;
/**
 * Worked out anew at each call, because the time goes into it. The time is given by the service's
 * clock, as in the entries' own "at".
 */
const peers = (): Presence[] => others(people, me, sessionId, Date.now() + ahead);

export function installPresence(): void {
  const bar = byId('people');
  const layer = byId('presence');
  let timer = 0;
  // The More menu leads to the people, by a press on their bar.
  bar.addEventListener('click', ({ target }) => {
    if (target === bar) bar.querySelector('button')?.focus({ focusVisible: true });
  });

  ownNames.add(() => members.find(({ id }) => id === me)?.name);
  // Starts over for another board, or stops when there is none. What was known of the last board
  // is cleared before paint, so its faces and pointers go at once and don't wait for the first
  // answer.
  const begin = (id: string | undefined): void => {
    boardId = id;
    people = members = [];
    me = undefined;
    pointer = null;
    last = { text: '', at: 0 };
    clearInterval(timer);
    paint();
    if (!id) return;
    void call(board.chat('subscribe', { boardId: id })).catch(() => {});
    void readMembers(id);
    void report();
    timer = window.setInterval(report, pause);
  };
  liveLoaded.hear(({ id }) => begin(id));
  boardLeaves.hear(() => begin(undefined));
  board.onChatEvent((event) => {
    if (event.boardId !== boardId) return;
    // Others may have come while nothing was heard.
    if (event.type === 'members' || event.type === 'connected') void readMembers(event.boardId);
    if (event.type !== 'presence') return;
    people = event.people;
    paint();
  });

  async function readMembers(id: string): Promise<void> {
    const answer = await call(board.chat('members', { boardId: id })).catch(() => undefined);
    // A failed request leaves the names that were known before. They are asked for again with the
    // next 'members' or 'connected' event.
    if (!answer || boardId !== id) return;
    ({ members, me } = answer);
    paint();
  }

  addEventListener('pointermove', (event) => {
    const target = event.target as Element;
    const isOnBoard =
      byId('viewport').contains(target) && !target.closest('button, input, textarea, [contenteditable]');
    // Kept as a point of the board, not of the screen: the others have scrolled and zoomed
    // differently and must still see it on the same object.
    pointer = isOnBoard ? worldPoint(event) : null;
  });
  addEventListener('blur', () => (pointer = null));

  // Runs at the start and then at each tick of the timer. It compares what there is to tell with
  // the last answered report, sends it when it differs or has grown old, and takes the list of
  // people from the answer.
  async function report(): Promise<void> {
    const id = boardId;
    // Drawn even when nothing is sent, since who counts as present is worked out with the current
    // time.
    if (people.length) paint();
    if (!id || isAsking) return;
    // The middle of the window and the zoom, which mean the same in a window of another size. jump
    // turns them back into a camera.
    const seen = { ...centerPoint(), z: camera().z };
    const now: Report = {
      sessionId,
      cursor: document.hidden || isAlone() ? null : pointer,
      view: seen,
      selection: [...selected, ...selectedAnnotations].slice(0, longestSelection),
    };
    const text = JSON.stringify(now);
    // An unchanged report is repeated after ten seconds. With looks 1.1 s apart and a quick
    // answer, the ninth look comes after 9.9 s and is skipped, and the tenth sends after 11 s.
    if (text === last.text && Date.now() - last.at < longestSilence) return;
    isAsking = true;
    try {
      const answer = await call(board.chat('presence', { ...now, boardId: id }));
      // Even on this way out isAsking is reset below, so the new board can report at its next
      // look.
      if (boardId !== id) return;
      people = answer.people;
      const own = people.find((each) => each.sessionId === sessionId);
      // The service has stamped our own entry just now. If it says 5000 while this clock says
      // 4200, ahead is 800, and peers adds that to the local time.
      if (own) ahead = own.at - Date.now();
      // Whichever answer comes first tells who we are: this one or that of readMembers.
      me ??= own?.userId;
      last = { text, at: Date.now() };
      paint();
    } catch {
      // The next look tries again.
    } finally {
      isAsking = false;
    }
  }

  let shown = '';
  // Rebuilds the bar when something in it differs, then asks for a frame in which the marks are
  // moved.
  function paint(): void {
    const there = boardId ? peers() : [];
    const isOn = kept(switchKey) !== 'off';
    // One face for a person with several pages open. A later entry replaces an earlier one in its
    // place: pages of Ann, Ben and Ann again give Ann with her second page, then Ben.
    const faces = [...new Map(there.map((each) => [each.userId, each])).values()].map(({ userId, name }) => {
      const member = members.find(({ id }) => id === userId);
      return { userId, name: member?.name ?? name, avatar: member?.avatar };
    });
    // Whether there is a view is part of this, because the label of a face depends on it; where
    // the view is doesn't matter, as a press looks that up. Leaving the buttons alone otherwise
    // keeps the focus on them.
    const next = JSON.stringify([isOn, faces, there.map(({ userId, view }) => [userId, !!view])]);
    if (next !== shown) {
      shown = next;
      bar.hidden = !faces.length;
      bar.replaceChildren(...faces.map(face), cursorSwitch(isOn));
    }
    // Set for frames that follow news of the people. When just the camera moves it stays false,
    // and the marks go along with the board without the class.
    marks.isGliding = true;
    nextFrame(marks);
  }

  function face({ userId, name, avatar }: { userId: string; name: string; avatar: string | undefined }): HTMLElement {
    // Looked up at the press too, so that it leads to where the person is by then.
    const hasView = () => peers().find((each) => each.userId === userId && each.view)?.view;
    const label = `${isolated(name)} - ${hasView() ? 'Show me their view' : 'Online'}`;
    const button = make(
      'button',
      { type: 'button', className: 'avatar face', title: label, ariaLabel: label },
      avatar ? make('img', { src: avatar, alt: '' }) : initials(name),
    );
    button.style.setProperty('--person', colorOf(userId));
    button.addEventListener('click', () => {
      const view = hasView();
      if (view) jump(view);
    });
    return button;
  }

  function cursorSwitch(isOn: boolean): HTMLElement {
    const button = make('button', { type: 'button', className: 'small' });
    iconButton(button, 'select', `${isOn ? 'Hide' : 'Show'} collaborator cursors`);
    button.ariaPressed = String(isOn);
    button.addEventListener('click', () => {
      // The new value makes paint see a difference, and it puts a new switch with the opposite
      // state in place of this one.
      keep(switchKey, isOn ? 'off' : 'on');
      paint();
    });
    return button;
  }

  // Elements by page and thing, such as "<sessionId> cursor". They are used again from frame to
  // frame, and two pages of one person have separate marks.
  const pool = new Map<string, HTMLElement>();
  const marks = {
    isGliding: false,
    // First gathers what should be seen, then removes what is no longer wanted, and last places
    // the rest. Without a board, or with the switch off, nothing is wanted and the layer is
    // emptied.
    draw(): void {
      const wanted = new Map<string, { at: Rect; person: Presence; isCursor: boolean }>();
      if (boardId && !isAlone() && kept(switchKey) !== 'off')
        for (const person of peers()) {
          const { sessionId: page, cursor, selection } = person;
          if (cursor) wanted.set(`${page} cursor`, { at: onScreen({ ...cursor, w: 0, h: 0 }), person, isCursor: true });
          for (const { id, at } of seenRects(selection)) wanted.set(`${page} ${id}`, { at, person, isCursor: false });
        }
      for (const [key, element] of pool)
        if (!wanted.has(key)) {
          element.remove();
          pool.delete(key);
        }
      for (const [key, { at, person, isCursor }] of wanted) {
        const element = pool.get(key) ?? (isCursor ? pointerOf(person) : make('div', { className: 'held-by-others' }));
        element.style.setProperty('--person', colorOf(person.userId));
        // A pointer that is new in this frame has no earlier place to glide from.
        element.classList.toggle('gliding', isCursor && this.isGliding && pool.has(key));
        element.style.translate = `${at.x}px ${at.y}px`;
        if (!isCursor) Object.assign(element.style, { width: `${at.w}px`, height: `${at.h}px` });
        if (pool.has(key)) continue;
        pool.set(key, element);
        layer.append(element);
      }
      this.isGliding = false;
    },
  };
  hearAll([boardChanged, boardLeaves], () => (drawings = undefined));
  hearAll([cameraMoved, boardChanged, touched, shownChanged], () => {
    // Our own entry is among the people, so more than one means company. The pool counts as well,
    // so that marks of somebody who has left are still cleared away.
    if (pool.size || people.length > 1) nextFrame(marks);
  });
  // A board may have been loaded before this was installed, and its announcement is not heard
  // then.
  begin(liveBoard());
}

function pointerOf({ userId, name }: Presence): HTMLElement {
  const label = members.find(({ id }) => id === userId)?.name ?? name;
  const arrow = make('span', { className: 'pointer-of-others' }, make('span', { className: 'one-line' }, label));
  iconButton(arrow.appendChild(make('i')), 'select', '');
  return arrow;
}

/** Drawings by their ids, until the board changes: they are looked up for each frame in which the view moves. */
let drawings: ReadonlyMap<string, Annotation> | undefined;

/**
 * Where the held objects are on the screen. Ids that are neither an item nor a drawing here are
 * passed over, as the other page may know objects that this one doesn't have.
 */
function* seenRects(ids: readonly string[]): Generator<{ id: string; at: Rect }> {
  const { itemById } = sceneIndex(scene);
  for (const id of ids) {
    const item = itemById.get(id);
    if (item) {
      if (!isHidden(item)) yield { id, at: onScreen(turnedBounds(item, item.rotation)) };
      continue;
    }
    drawings ??= new Map(scene.annotations.map((drawing) => [drawing.id, drawing]));
    const drawing = drawings.get(id);
    const parent = itemById.get(drawing?.parent ?? '');
    // A drawing on a hidden item is hidden with it, and one without points has no bounds to show.
    if (drawing?.points.length && !(parent && isHidden(parent)))
      yield { id, at: onScreen(seenBounds(drawing, parent)) };
  }
}

/** Shows the board as somebody else sees it. */
function jump({ x, y, z }: Report['view']): void {
  // A review lies over the focus on its asset.
  for (let layers = 0; isAlone() && layers < 2; layers++) leaveAssetFocus(false);
  // Puts their middle in the middle of this window. In one of 1000 by 600, a view at 200, 100 with
  // zoom 2 gives a camera at 100, 100: the point 200 then lands at 200 * 2 + 100 = 500.
  moveCamera({ x: viewport.w / 2 - x * z, y: viewport.h / 2 - y * z, z });
}
