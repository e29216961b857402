// The window of a call from person to person: it rings, is answered, and then shows the other one.

import { type BridgeObject, sentence } from '../../bridge/bridge.ts';
import { isolated } from '../../model/isolated.ts';
import { byId } from '../../page/elements.ts';
import { type IconName, icon } from '../../page/icons.ts';
import { call, pressedOnce } from '../../page/results.ts';
import type { directCallBridge } from '../bridge.ts';
import type { DirectCall } from '../calls.ts';
import { faultOf, lost } from './fault.ts';
import { cutOff, type Meeting } from './meeting.ts';
import { openMeeting } from './open-meeting.ts';
import { installOwnPicture } from './own-picture.ts';
import { isRinging, ring, stopRing } from './ring.ts';
import { play } from './tracks.ts';

declare const privateCall: BridgeObject<typeof directCallBridge>;

/** In milliseconds. */
const [statusEvery, controlsStay] = [1000, 5000];
/** In turns of the status. */
const heartbeatEvery = 5;
/**
 * Counted in a row, since one good turn sets the count back to 0: two failures, a success and a
 * failure leave it at 1.
 */
const mostFailures = 3;

let current: DirectCall;
let clientId: string;
/**
 * Set only once `join` has opened one, so undefined also tells the end button and the fault line
 * that there is no meeting yet.
 */
let meeting: Meeting | undefined;
let isJoining = false;
/**
 * Once true it stays so: the first ending wins, and polling, joining and drawing stop at it.
 */
let isStopping = false;
/** The user has pressed "Answer" here. */
let hasAnswered = false;
let clock = 0;
let controls = 0;
const voice = new Audio();
/**
 * With a meeting, `draw` weighs the fault against the other status texts; before one, the fault is
 * written alone, and its empty text later clears the line.
 */
const fault = faultOf(() => (meeting ? draw() : say(fault.text)));
const [answer, end] = [byId<HTMLButtonElement>('answer'), byId<HTMLButtonElement>('end')];

function say(text: string): void {
  byId('status').textContent = text;
  byId('state').textContent = text;
}

async function start(): Promise<void> {
  const { callSounds, ...connection } = await call(privateCall.action('bootstrap'));
  ({ call: current, clientId } = connection);
  document.title = `${isolated(current.peer.name)} · Quillfen call`;
  for (const id of ['name', 'peer']) byId(id).textContent = current.peer.name;
  drawRinging();
  if (callSounds) ringNow();
  let turn = 0;
  let failures = 0;
  let isAsking = false;
  const look = async (): Promise<void> => {
    // A status request may take longer than the interval; turns that come meanwhile are dropped
    // rather than run side by side.
    if (isAsking || isStopping) return;
    isAsking = true;
    try {
      await follow(turn);
      failures = 0;
    } catch {
      if (++failures === mostFailures) await finishLost();
    } finally {
      // Turns count only while the call is accepted, and failed ones count too, so heartbeats fall
      // on turns such as 5 and 10.
      if (current.state === 'accepted') turn++;
      isAsking = false;
    }
  };
  // Set before the first look, because that look may already finish the call, and `release` can
  // only clear a clock that exists.
  clock = window.setInterval(look, statusEvery);
  await look();
}

function drawRinging(): void {
  say(current.outgoing ? 'Calling…' : 'Incoming video call');
  answer.hidden = current.outgoing;
  end.textContent = current.outgoing ? 'Cancel' : 'Decline';
  end.hidden = false;
}

const ringNow = (): void => ring(current.outgoing ? 'calling' : 'ringing');

async function follow(turn: number): Promise<void> {
  const { callSounds, ...now } = await call(privateCall.action('status'));
  // The call may have been ended during the request; going on could start the ringing again after
  // `release` has stopped it.
  if (isStopping) return;
  const hasCalledBack = now.outgoing && !current.outgoing;
  current = now;
  if (hasCalledBack) drawRinging();
  if (!callSounds || current.state !== 'ringing') stopRing();
  else if (!isRinging() && !hasAnswered) ringNow();
  if (current.state === 'over') return finish('close');
  if (current.state !== 'accepted') return;
  // Not awaited, so that status turns go on while the meeting opens. Later turns call it again and
  // are sent back by its first line; it handles its own errors.
  if (current.outgoing) void join();
  // Answered in another window of the same person.
  else if (!hasAnswered) return finish('close');
  if (meeting && turn % heartbeatEvery === 0) await call(privateCall.action('heartbeat'));
}

async function join(): Promise<void> {
  if (isJoining || isStopping || meeting) return;
  isJoining = true;
  try {
    await call(privateCall.action('media'));
    const { token, servers } = await call(privateCall.action('join'));
    const next = await openMeeting(
      { token, changed: draw, left: () => void finish('end') },
      {
        clientId,
        servers,
        send: (to, signal) => call(privateCall.action('signal', { to, signal })),
        hear: privateCall.onNews,
      },
    );
    // If `finish` ran while this meeting was opening, it found none to leave, so that is done
    // here.
    if (isStopping) return await next.leave();
    // Stored before joining, so that `draw` shows what changes during the join and `finish` can
    // leave a half-joined meeting.
    meeting = next;
    await Promise.all([next.join(), useDevices(next)]);
    stopRing();
    document.body.classList.add('connected');
    answer.hidden = true;
    for (const id of ['microphone', 'camera']) byId(id).hidden = false;
    end.textContent = 'End call';
    draw();
    showControls();
  } catch (error) {
    say(sentence(error));
    await finish('end');
  } finally {
    isJoining = false;
  }
}

/** Without a camera one can still talk, and without either listen. */
async function useDevices(next: Meeting): Promise<void> {
  const found = await Promise.allSettled([next.setMicrophone(true), next.setCamera(true)]);
  for (const each of found) if (each.status === 'rejected') fault.tell(each.reason);
}

function draw(): void {
  if (!meeting || isStopping) return;
  const { me, others } = meeting;
  const [peer] = others;
  show('remote', peer?.camera);
  show('own', me.camera);
  play(voice, peer?.microphone);
  button('microphone', me.microphone ? 'mic' : 'micoff', me.microphone ? 'Mute' : 'Unmute');
  button('camera', me.camera ? 'video' : 'videooff', me.camera ? 'Camera off' : 'Camera on');
  say(fault.text || cutOff(others) || (peer ? 'Connected' : 'Waiting for the other person…'));
}

function show(id: string, track: MediaStreamTrack | undefined): void {
  const video = byId<HTMLVideoElement>(id);
  play(video, track);
  video.hidden = !track;
  document.body.classList.toggle(`has-${id}`, !!track);
}

function button(id: string, name: IconName, text: string): void {
  const element = byId(id);
  if (element.textContent !== text) element.replaceChildren(icon(name), text);
}

function showControls(): void {
  document.body.classList.remove('quiet');
  // Each sign of the user starts the five seconds anew; without a meeting the controls stay.
  clearTimeout(controls);
  if (meeting) controls = window.setTimeout(() => document.body.classList.add('quiet'), controlsStay);
}

function release(): void {
  clearInterval(clock);
  clearTimeout(controls);
  stopRing();
  for (const track of [meeting?.me.microphone, meeting?.me.camera]) track?.stop();
}

function finishLost(): Promise<void> {
  for (const id of ['remote', 'own']) show(id, undefined);
  for (const id of ['microphone', 'camera', 'end', 'answer']) byId(id).hidden = true;
  say(lost.text);
  return finish('end', lost.reading);
}

async function finish(action: 'end' | 'cancel' | 'decline' | 'close', reading = 0): Promise<void> {
  if (isStopping) return;
  isStopping = true;
  release();
  // Runs alongside the leaving: with 3000 ms to read and one second to leave, the whole wait is
  // three seconds, not four.
  const isRead = new Promise((done) => setTimeout(done, reading));
  await meeting?.leave().catch(() => {});
  await isRead;
  await call(privateCall.action(action))
    .catch(() => call(privateCall.action('close')))
    .catch(() => {});
}

const toggle = (line: 'microphone' | 'camera') => async (): Promise<void> => {
  const on = !meeting?.me[line];
  const turn = () => (line === 'camera' ? meeting?.setCamera(on) : meeting?.setMicrophone(on));
  await pressedOnce(byId<HTMLButtonElement>(line), turn).catch(fault.tell);
};

answer.onclick = async () => {
  answer.disabled = true;
  try {
    await call(privateCall.action('media'));
    // Set before accepting: a status turn that sees "accepted" first would otherwise take the call
    // for one answered in another window and close this one.
    hasAnswered = true;
    ({ call: current } = await call(privateCall.action('accept')));
    stopRing();
    await join();
  } catch (error) {
    // Reached when the media request or the accepting fails, as `join` catches its own errors. The
    // call counts as unanswered again, so ringing may resume.
    hasAnswered = false;
    say(sentence(error));
    answer.disabled = false;
  }
};
end.onclick = () => void finish(meeting ? 'end' : current?.outgoing ? 'cancel' : 'decline');
byId('microphone').onclick = toggle('microphone');
byId('camera').onclick = toggle('camera');
for (const sign of ['click', 'keydown', 'pointermove']) addEventListener(sign, showControls);
// The page is going away, so only the devices and the meeting are let go; no action is sent, and a
// later `finish` returns at once.
addEventListener('pagehide', () => {
  isStopping = true;
  release();
  void meeting?.leave().catch(() => {});
});
installOwnPicture(byId('own'));
document.body.append(voice);

try {
  await start();
} catch (error) {
  say(sentence(error));
}
