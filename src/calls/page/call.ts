// The window of a board's call: joins the meeting, shows the people in it, and leaves nothing on when it closes.

import { type BridgeObject, sentence } from '../../bridge/bridge.ts';
import { installDialogDismiss } from '../../chrome/page/dialogs.ts';
import { isolated } from '../../model/isolated.ts';
import { byId } from '../../page/elements.ts';
import { type IconName, icon, iconButton } from '../../page/icons.ts';
import { laterStyle } from '../../page/later.ts';
import { call } from '../../page/results.ts';
import type { callBridge as CallBridge, Connection, Device } from '../bridge.ts';
import { faultOf, lost } from './fault.ts';
import { cutOff, type Meeting } from './meeting.ts';
import { openMeeting } from './open-meeting.ts';
import { chooseSource } from './share-dialog.ts';
import { screenTrack } from './shared-screen.ts';
import { drawPeople } from './tiles.ts';

declare const callBridge: BridgeObject<typeof CallBridge>;

/** In milliseconds. */
const heartbeats = 20_000;
const untilChat = 700;
/** Of the meeting, to say goodbye. */
const patience = 3000;

/**
 * Empty until `openMeeting` is through; `draw`, `leave` and `release` allow for that.
 */
let meeting: Meeting | undefined;
let chat: typeof import('./call-chat.ts') | undefined;
let isJoined = false;
/**
 * Never goes back to false. From then on `draw` does nothing, so the farewell stays in the status
 * line.
 */
let isStopping = false;
let isFullscreen = false;
let heart = 0;
/** Whoever presses "Leave call" once more has read why it ends. */
let goNow = (): void => {};
const switching = new Set<Device | 'screen'>();

/**
 * Without a second argument, a text counts as wrong when it is the fault that stands at that
 * moment.
 */
const status = (text: string, isWrong = !!text && text === fault.text): void => {
  byId('status').textContent = text;
  byId('status').classList.toggle('error', isWrong);
};
/**
 * Once joined, `draw` decides between the fault and the count of people; before that there is
 * nothing else to show.
 */
const fault = faultOf(() => (isJoined ? draw() : status(fault.text)));

/** A control whose failure stands in the status line. */
const control =
  (work: () => unknown): (() => Promise<void>) =>
  async () => {
    try {
      await work();
    } catch (error) {
      fault.tell(error);
    }
  };

function press(id: string, work: () => unknown): HTMLButtonElement {
  const button = byId<HTMLButtonElement>(id);
  button.onclick = control(work);
  return button;
}

function label(button: HTMLElement, name: IconName, text: string, title = ''): void {
  // `draw` comes often, so the content is replaced only when the text or the icon differs.
  if (button.textContent !== text || button.dataset['icon'] !== name) button.replaceChildren(icon(name), text);
  button.dataset['icon'] = name;
  button.title = title;
}

async function start(): Promise<void> {
  const connection = await call(callBridge.action('bootstrap'));
  byId('board-name').textContent = connection.name;
  document.title = `${isolated(connection.name)} · Board call`;
  byId('end').hidden = !connection.canEnd;
  meeting = await openMeeting(
    { token: connection.token, changed: draw, left: () => void leave() },
    {
      clientId: connection.clientId,
      servers: connection.servers,
      send: (to, signal) => call(callBridge.action('signal', { to, signal })),
      hear: callBridge.onNews,
    },
  );
  // Set before the meeting is joined, so that changes during the wait are drawn already.
  isJoined = true;
  await meeting.join();
  status('Connected · microphone and camera are off.');
  // The timer beats for the first time only after 20 seconds. If this first one fails, the whole
  // start counts as failed.
  await call(callBridge.action('heartbeat'));
  keepSeat();
  // Those who are in the call come first.
  setTimeout(() => void showChat(connection), untilChat);
}

async function showChat({ boardId: id, name }: Connection): Promise<void> {
  try {
    const [part] = await Promise.all([import('./call-chat.ts'), laterStyle('chat')]);
    // The user may have left while the chat was loading.
    if (isStopping) return;
    chat = part;
    chat.showChat({ id, name });
  } catch (error) {
    fault.tell(error);
  }
}

function keepSeat(): void {
  let failures = 0;
  // One lost beat is forgiven: failing at 20 seconds and succeeding at 40 sets the count back to
  // 0, while failing at both leaves the call.
  heart = window.setInterval(async () => {
    try {
      await call(callBridge.action('heartbeat'));
      failures = 0;
    } catch {
      // While leaving, a further `leave` would count as the second press and cut the farewell
      // short.
      if (++failures < 2 || isStopping) return;
      await leave(`${lost.text} Leaving safely.`, lost.reading);
    }
  }, heartbeats);
}

function draw(): void {
  if (!meeting || !isJoined || isStopping) return;
  byId('notice').hidden = true;
  drawPeople(meeting);
  const { me, others } = meeting;
  // `others` doesn't contain oneself: with two others it says "3 people".
  const people = others.length + 1;
  const [microphone, camera] = [me.microphone ? 'on' : 'off', me.camera ? 'on' : 'off'];
  const trouble = fault.text || cutOff(others);
  status(
    trouble || `Connected · ${people} ${people === 1 ? 'person' : 'people'} · mic ${microphone} · camera ${camera}`,
    !!trouble,
  );
  drawControls(meeting);
}

function drawControls({ me }: Meeting): void {
  const device = (id: 'microphone' | 'camera', kind: Device, name: string, icons: [on: IconName, off: IconName]) => {
    const button = byId<HTMLButtonElement>(id);
    const on = !!me[id];
    const isSwitching = switching.has(kind);
    button.disabled = isSwitching;
    button.ariaPressed = String(on);
    button.classList.toggle('off', !on);
    const title = isSwitching ? 'Please wait…' : `Click to turn ${on ? 'off' : 'on'}`;
    label(button, icons[on ? 0 : 1], isSwitching ? `Switching ${id}…` : `${name} ${on ? 'on' : 'off'}`, title);
  };
  device('microphone', 'audio', 'Mic', ['mic', 'micoff']);
  device('camera', 'video', 'Camera', ['video', 'videooff']);
  const share = byId<HTMLButtonElement>('share');
  const text = me.screen ? 'Stop sharing' : 'Share screen';
  share.disabled = switching.has('screen');
  share.ariaPressed = String(!!me.screen);
  label(share, 'screen', text, text);
}

/** While something is switched, its button waits. */
async function during(what: Device | 'screen', work: () => Promise<void>): Promise<void> {
  // A second press during the switch is dropped, but microphone, camera and screen don't wait for
  // each other. Past this line the meeting exists, which the work relies on.
  if (!meeting || switching.has(what)) return;
  switching.add(what);
  draw();
  try {
    await work();
  } finally {
    switching.delete(what);
    draw();
  }
}

const toggleMicrophone = () =>
  during('audio', async () => {
    const on = !meeting!.me.microphone;
    // The core has to allow the device before the meeting can turn it on; turning it off needs no
    // permission.
    if (on) await call(callBridge.action('media', 'audio'));
    await meeting!.setMicrophone(on);
  });

const toggleCamera = () =>
  during('video', async () => {
    const on = !meeting!.me.camera;
    if (on) await call(callBridge.action('media', 'video'));
    await meeting!.setCamera(on);
  });

const toggleScreen = () =>
  during('screen', async () => {
    if (meeting!.me.screen) return meeting!.setScreen(undefined);
    const source = await chooseSource(await call(callBridge.action('sources')));
    if (!source || isStopping) return;
    // The order matters: the core accepts only an id from the list it gave last, and `capture`
    // uses up the choice, which counts for 15 seconds.
    await call(callBridge.action('share', source.id));
    await call(callBridge.action('capture'));
    let track: MediaStreamTrack | undefined;
    const ended = () => {
      void call(callBridge.action('stop-capture')).catch(() => {});
      // The track is compared, so that the end of an old picture doesn't stop a newer one. If it
      // ends before there is a track, only the capture is stopped.
      if (track && meeting?.me.screen === track) void meeting.setScreen(undefined);
    };
    try {
      track = await screenTrack({ next: () => call(callBridge.action('picture')), ended });
      await meeting!.setScreen(track);
    } catch (error) {
      // What nobody gets to see is not looked at any longer.
      if (track) track.stop();
      else ended();
      throw error;
    }
  });

async function endForEveryone(): Promise<void> {
  const button = byId<HTMLButtonElement>('end');
  const question = 'End for everyone?';
  // The button's own text remembers the first press. `drawControls` leaves this button alone, so
  // the question isn't overwritten.
  if (button.textContent !== question)
    return label(button, 'people', question, 'Click again to end the call for everyone');
  await call(callBridge.action('end'));
}

/**
 * May run more than once, as on leaving and again when the page goes: stopping a stopped track or
 * a cleared timer does nothing.
 */
function release(): void {
  clearInterval(heart);
  for (const track of [meeting?.me.microphone, meeting?.me.camera, meeting?.me.screen]) track?.stop();
}

function lockDevices(): void {
  for (const id of ['microphone', 'camera', 'share']) byId<HTMLButtonElement>(id).disabled = true;
}

/**
 * The first call says goodbye, turns the devices off and has the core close the window. `reading`
 * is how long the farewell stays at least; a second call ends that wait through `goNow`, but not
 * the wait for the meeting.
 */
async function leave(farewell = 'Leaving call…', reading = 0): Promise<void> {
  if (isStopping) return goNow();
  isStopping = true;
  clearInterval(heart);
  status(farewell, reading > 0);
  const isRead = new Promise<void>((done) => {
    goNow = done;
    setTimeout(done, reading);
  });
  lockDevices();
  const left = meeting?.leave().catch(() => {});
  // The goodbye gets at most three seconds, so a dead connection can't keep microphone and camera
  // on. Without a meeting this goes on at once.
  await Promise.race([left, new Promise((resolve) => setTimeout(resolve, patience))]);
  release();
  await isRead;
  // Before the core is asked to leave, since it ignores drafts from a window that has closed.
  chat?.keepUnsent();
  await call(callBridge.action('leave')).catch(() => {});
}

const setFullscreen = (on: boolean) => call(callBridge.action('fullscreen', on));

/**
 * Called with what the core reports rather than on the press, so the button follows the window
 * even when fullscreen ends in another way.
 */
function drawFullscreen(on: boolean): void {
  isFullscreen = on;
  iconButton(byId('fullscreen'), 'fit', on ? 'Leave fullscreen (Esc)' : 'Enter fullscreen');
}

installDialogDismiss();
iconButton(
  press('minimize', () => call(callBridge.action('minimize'))),
  'minus',
  'Minimize',
);
iconButton(
  press('close', () => leave()),
  'close',
  'Leave call',
);
iconButton(byId('share-close'), 'close', 'Cancel');
press('fullscreen', () => setFullscreen(!isFullscreen));
drawFullscreen(false);
label(press('microphone', toggleMicrophone), 'micoff', 'Mic off');
label(press('camera', toggleCamera), 'videooff', 'Camera off');
label(press('share', toggleScreen), 'screen', 'Share screen');
label(byId('chat'), 'chat', 'Chat');
label(byId('invite'), 'userPlus', 'Invite people');
label(press('end', endForEveryone), 'people', 'End for everyone');
label(
  press('leave', () => leave()),
  'leave',
  'Leave call',
);
callBridge.onFullscreen(drawFullscreen);
addEventListener('keydown', (event) => {
  // Escape belongs first to an open dialog, to text that is still being composed, and to whatever
  // has handled the key already.
  const isDialogs = document.querySelector('dialog:modal');
  if (event.key === 'Escape' && !event.isComposing && isFullscreen && !isDialogs && !event.defaultPrevented)
    void control(() => setFullscreen(false))();
});
// Nothing can be awaited here: the goodbye is only sent off, and the devices are stopped at once.
addEventListener('pagehide', () => {
  isStopping = true;
  void meeting?.leave().catch(() => {});
  release();
});

try {
  await start();
} catch (error) {
  console.error(error);
  status(sentence(error));
  // Keeps later changes of the meeting from drawing over the error.
  isJoined = false;
  // Nothing would show any more that one of them is on.
  lockDevices();
  release();
  await meeting?.leave().catch(() => {});
  byId('notice').hidden = false;
  byId('notice').textContent = 'Could not join this call. Close this window and try again.';
  for (const id of ['screens', 'cameras']) byId(id).replaceChildren();
}
