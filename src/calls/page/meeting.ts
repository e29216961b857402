// A meeting as the pages of calls see it, whatever connects the people in it.

import { isolated } from '../../model/isolated.ts';

/** What somebody shows and says at this moment. */
export type Person = {
  readonly id: string;
  readonly name: string;
  readonly microphone: MediaStreamTrack | undefined;
  readonly camera: MediaStreamTrack | undefined;
  readonly screen: MediaStreamTrack | undefined;
  /** What is heard of the screen. */
  readonly screenSound?: MediaStreamTrack | undefined;
  /** Neither hears nor sees the other. */
  readonly isCutOff?: boolean;
};

/** What to read in a call in which two computers can't reach each other; empty when all can. */
export function cutOff(others: readonly Person[]): string {
  const names = others.flatMap(({ isCutOff, name }) => (isCutOff ? isolated(name || 'Teammate') : []));
  return names.length
    ? `No picture or sound gets through to ${names.join(', ')}. Whoever runs the online service can help, with a server for calls.`
    : '';
}

export type Meeting = {
  join(): Promise<void>;
  /** The own devices are off afterwards. */
  leave(): Promise<void>;
  readonly me: Person;
  /** In the order in which they came. */
  readonly others: readonly Person[];
  /** The page may use the device by then. */
  setMicrophone(on: boolean): Promise<void>;
  setCamera(on: boolean): Promise<void>;
  /** Shows a picture of the screen to the others, or no longer. */
  setScreen(picture: MediaStreamTrack | undefined): Promise<void>;
};

export type MeetingOptions = {
  token: string;
  /** Somebody came or left, or shows something else. */
  changed(): void;
  /** The meeting is over for this page, without its doing. */
  left(): void;
};

/** Small enough for a dozen people at once. */
export const cameraSize = { width: { ideal: 640 }, height: { ideal: 360 }, frameRate: { ideal: 20 } };
