// A meeting in which each page is connected to each other one. The online service only tells who is there, and passes on
// what they need to find each other.

import type { Seat, SeatNews } from '../calls.ts';
import { cameraSize, type Meeting, type MeetingOptions, type Person } from './meeting.ts';
import { PeerLink, type Signal, type Tracks } from './peer-link.ts';

export type Line = {
  /** The own seat. */
  clientId: string;
  servers: readonly RTCIceServer[];
  send(to: string, signal: Signal): Promise<unknown>;
  /** Answers how to stop. */
  hear(listener: (news: SeatNews) => void): () => void;
};

function problemWith(device: string, { name }: DOMException): string {
  if (name === 'NotFoundError') return `No ${device} was found. Connect one and try again.`;
  if (name === 'NotReadableError') return `The ${device} is used by another program.`;
  return `This computer doesn't let Quillfen use the ${device}. Allow it in the system's settings.`;
}

/** With more people than this, all pictures are half as large. */
const fewPeople = 5;

export function directMeeting({ changed, left }: MeetingOptions, { clientId, servers, send, hear }: Line): Meeting {
  let name = '';
  let seats: readonly Seat[] = [];
  let own: Tracks = { microphone: undefined, camera: undefined, screen: undefined };
  const links = new Map<string, PeerLink>();
  let stop = (): void => {};

  function setSeats(next: readonly Seat[]): void {
    name = next.find((seat) => seat.clientId === clientId)?.name ?? name;
    seats = next.filter((seat) => seat.clientId !== clientId);
    for (const [id, link] of links) {
      if (seats.some((seat) => seat.clientId === id)) continue;
      link.close();
      links.delete(id);
    }
    for (const { clientId: id } of seats)
      if (!links.has(id))
        links.set(
          id,
          // One of the two has to begin.
          new PeerLink({ leads: clientId < id, servers, own, send: (signal) => send(id, signal), changed: drawn }),
        );
    drawn();
  }

  function drawn(): void {
    for (const link of links.values()) void link.shrinkCamera(links.size < fewPeople ? 1 : 2);
    changed();
  }

  function show(shown: Partial<Tracks>): void {
    for (const [line, track] of Object.entries(shown)) {
      const before = own[line as keyof Tracks];
      if (before !== track) before?.stop();
      // The device was pulled out, or the system has taken it away.
      if (track)
        track.onended = () => {
          if (own[line as keyof Tracks] === track) show({ [line]: undefined });
        };
    }
    own = { ...own, ...shown };
    for (const link of links.values()) link.show(own);
    changed();
  }

  /** Switched off by the time that the device is there, it stays off. */
  let wish = { microphone: 0, camera: 0 };
  async function use(line: 'microphone' | 'camera', on: boolean, wanted: MediaStreamConstraints): Promise<void> {
    wish = { ...wish, [line]: wish[line] + 1 };
    const mine = wish[line];
    if (!on) return show({ [line]: undefined });
    const stream = await navigator.mediaDevices.getUserMedia(wanted).catch((cause) => {
      throw new Error(problemWith(line, cause), { cause });
    });
    const [track] = stream.getTracks();
    if (wish[line] === mine) show({ [line]: track });
    else track?.stop();
  }

  return {
    async join() {
      stop = hear((news) => {
        if (news.type === 'seats') setSeats(news.seats);
        if (news.type === 'signal') links.get(news.from)?.take(news.signal as Signal);
        if (news.type === 'over') left();
      });
    },
    async leave() {
      stop();
      wish = { microphone: wish.microphone + 1, camera: wish.camera + 1 };
      show({ microphone: undefined, camera: undefined, screen: undefined });
      setSeats([]);
    },
    get me(): Person {
      return { id: clientId, name, ...own };
    },
    get others(): readonly Person[] {
      return seats.map(({ clientId: id, name }) => ({ id, name, ...links.get(id)!.tracks }));
    },
    setMicrophone: (on) => use('microphone', on, { audio: true }),
    setCamera: (on) => use('camera', on, { video: cameraSize }),
    async setScreen(picture) {
      show({ screen: picture });
    },
  };
}
