// A meeting in which each page is connected to each other one. The online service only tells who is there, and passes on
// what they need to find each other.

import type { Seat, SeatNews } from '../calls.ts';
import { cameraSize, type Meeting, type MeetingOptions, type Person } from './meeting.ts';
import { PeerLink, type Signal, type Tracks } from './peer-link.ts';

/** Each connection has an id, so that nothing which comes late is taken for the next one. */
type LinkSignal = Signal & { link: string };

export type Line = {
  /** The own seat. */
  clientId: string;
  servers: readonly RTCIceServer[];
  send(to: string, signal: LinkSignal): Promise<unknown>;
  /** Answers how to stop. */
  hear(listener: (news: SeatNews) => void): () => void;
};

function problemWith(device: string, { name }: DOMException): string {
  if (name === 'NotFoundError') return `No ${device} was found. Connect one and try again.`;
  if (name === 'NotReadableError') return `The ${device} is used by another program.`;
  return 'Allow camera and microphone access in System Settings.';
}

const nothing: Tracks = { microphone: undefined, camera: undefined, screen: undefined };

/** With more people than this, all pictures are half as large. */
const fewPeople = 5;

export function directMeeting({ changed, left }: MeetingOptions, { clientId, servers, send, hear }: Line): Meeting {
  let name = '';
  let seats: readonly Seat[] = [];
  let own = nothing;
  /** By the other's seat. */
  const links = new Map<string, { readonly id: string; readonly link: PeerLink }>();
  let stop = (): void => {};

  const others = (): Seat[] => seats.filter((seat) => seat.clientId !== clientId);
  /** Whoever came first leads: the offer is there by the time that the other's page can answer. */
  const leads = (other: string): boolean => {
    const first = seats.find((seat) => seat.clientId === clientId || seat.clientId === other);
    return first?.clientId === clientId;
  };

  function connect(other: string, id: string): void {
    links.get(other)?.link.close();
    const sendOn = (signal: Signal) => send(other, { ...signal, link: id });
    links.set(other, { id, link: new PeerLink({ leads: leads(other), servers, own, send: sendOn, changed: drawn }) });
  }

  function setSeats(next: readonly Seat[]): void {
    seats = next;
    name = next.find((seat) => seat.clientId === clientId)?.name ?? name;
    for (const [other, { link }] of links) {
      if (seats.some((seat) => seat.clientId === other)) continue;
      link.close();
      links.delete(other);
    }
    for (const { clientId: other } of others())
      if (leads(other) && !links.has(other)) connect(other, crypto.randomUUID());
    drawn();
  }

  function take(other: string, { link: id, ...signal }: LinkSignal): void {
    // Somebody whose seat was lost for a while is connected anew.
    const isNew = signal.description?.type === 'offer' && links.get(other)?.id !== id;
    if (isNew && !leads(other)) connect(other, id);
    const known = links.get(other);
    if (known?.id === id) known.link.take(signal);
  }

  function drawn(): void {
    for (const { link } of links.values()) void link.shrinkCamera(links.size < fewPeople ? 1 : 2);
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
    for (const { link } of links.values()) link.show(own);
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
        if (news.type === 'signal') take(news.from, news.signal as LinkSignal);
        if (news.type === 'over') left();
      });
    },
    async leave() {
      stop();
      wish = { microphone: wish.microphone + 1, camera: wish.camera + 1 };
      show(nothing);
      setSeats([]);
    },
    get me(): Person {
      return { id: clientId, name, ...own };
    },
    get others(): readonly Person[] {
      return others().map(({ clientId: id, name }) => {
        const { tracks = nothing, isCutOff = false } = links.get(id)?.link ?? {};
        return { id, name, ...tracks, isCutOff };
      });
    },
    setMicrophone: (on) => use('microphone', on, { audio: true }),
    setCamera: (on) => use('camera', on, { video: cameraSize }),
    async setScreen(picture) {
      show({ screen: picture });
    },
  };
}
