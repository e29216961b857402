// The people in a call: a tile for each camera and each shared screen, and a player for each voice. An element lives as
// long as what it shows.

import { isolated } from '../../model/isolated.ts';
import { byId, make, update } from '../../page/elements.ts';
import { icon } from '../../page/icons.ts';
import { initials } from '../../text/initials.ts';
import { columnsFor } from '../tile-grid.ts';
import type { Meeting, Person } from './meeting.ts';
import { play } from './tracks.ts';

/**
 * Holds only the parts that drawTile writes again after the tile is made. The badges are set once
 * in makeTile and not kept.
 */
type Tile = {
  readonly element: HTMLElement;
  readonly video: HTMLVideoElement;
  readonly face: HTMLElement;
  readonly label: HTMLElement;
};
type Shown = { key: string; person: Person; isMe: boolean; isScreen: boolean };

/**
 * Both maps outlast a drawing, so an element goes on playing from one drawPeople to the next. They
 * are two because the keys overlap: a screen shared with sound has the same "id:screen" key in
 * each.
 */
const tiles = new Map<string, Tile>();
const players = new Map<string, HTMLAudioElement>();
const [screens, cameras] = [byId('screens'), byId('cameras')];

export function drawPeople({ me, others }: Pick<Meeting, 'me' | 'others'>): void {
  const people = [me, ...others];
  byId('tiles').dataset['people'] = String(people.length);
  const shown = people.flatMap((person) => {
    const common = { person, isMe: person === me };
    // The camera tile is there even without a picture, and shows the face instead; a screen tile
    // exists only along with its track.
    return [
      { ...common, key: `${person.id}:camera`, isScreen: false },
      ...(person.screen ? [{ ...common, key: `${person.id}:screen`, isScreen: true }] : []),
    ];
  });
  for (const each of shown) drawTile(each);
  for (const [key, { element, video }] of tiles) {
    if (shown.some((each) => each.key === key)) continue;
    video.srcObject = null;
    element.remove();
    tiles.delete(key);
  }
  drawSounds(others);
  // Set before arrange, which measures both places and must find them as they will be seen.
  screens.hidden = !screens.childElementCount;
  arrange();
}

/** Also when the window gets another size. */
export function arrange(): void {
  for (const place of [screens, cameras])
    place.style.setProperty(
      '--columns',
      String(columnsFor(place.childElementCount, { w: place.clientWidth, h: place.clientHeight })),
    );
}
new ResizeObserver(arrange).observe(byId('tiles'));

function drawTile({ key, person, isMe, isScreen }: Shown): void {
  let tile = tiles.get(key);
  if (!tile) {
    tile = makeTile(isScreen);
    tiles.set(key, tile);
    // Oneself comes first, whoever was here before.
    if (isMe) (isScreen ? screens : cameras).prepend(tile.element);
    else (isScreen ? screens : cameras).append(tile.element);
  }
  const track = isScreen ? person.screen : person.camera;
  const { element, video, face, label } = tile;
  const isMuted = !person.microphone;
  const name = `${isolated(person.name || 'Teammate')}${isMe ? ' (you)' : ''}`;
  // Muted is said on the camera tile alone: whoever shares a screen without a microphone reads "·
  // screen" on one tile and "· muted" on the other.
  update(label, { textContent: `${name}${isScreen ? ' · screen' : isMuted ? ' · muted' : ''}` });
  update(face, { textContent: initials(person.name) || '?' });
  Object.assign(element.dataset, {
    me: String(isMe),
    microphone: isMuted ? 'off' : 'on',
    camera: track || isScreen ? 'on' : 'off',
  });
  play(video, track);
  video.hidden = !track;
}

/**
 * The video is muted because sound has players of its own, made in drawSounds.
 */
function makeTile(isScreen: boolean): Tile {
  const video = make('video', { muted: true, playsInline: true, hidden: true });
  const face = make('span', { className: 'avatar face', ariaHidden: 'true' });
  const label = make('span', { className: 'who one-line' });
  const badge = (className: string, name: 'micoff' | 'videooff', title: string) =>
    make('span', { className, title }, icon(name));
  const badges = make(
    'span',
    { className: 'badges' },
    badge('microphone', 'micoff', 'Microphone off'),
    badge('camera', 'videooff', 'Camera off'),
  );
  const element = make('figure', { className: isScreen ? 'tile screen' : 'tile' }, face, video, label, badges);
  return { element, video, face, label };
}

function drawSounds(others: readonly Person[]): void {
  const heard = new Map<string, MediaStreamTrack | undefined>(
    others.flatMap((person) => [
      [`${person.id}:audio`, person.microphone] as const,
      [`${person.id}:screen`, person.screenSound] as const,
    ]),
  );
  // Silent people are in this map too, with undefined as track. So a player is made at the first
  // track, emptied when the track goes, and removed only when its person has left.
  for (const [key, track] of heard) {
    if (track && !players.has(key)) {
      players.set(key, new Audio());
      byId('tiles').append(players.get(key)!);
    }
    const player = players.get(key);
    if (player) play(player, track);
  }
  for (const [key, player] of players) {
    if (heard.has(key)) continue;
    player.srcObject = null;
    player.remove();
    players.delete(key);
  }
}
