// A meeting at the vendor whose tokens the online service hands out. Everything in between is the vendor's library.

import RealtimeKitClient, { type RTKParticipant } from '@cloudflare/realtimekit';
import { cameraSize, type Meeting, type MeetingOptions, type Person } from './meeting.ts';

type Policies = { createPolicy(name: string, rules: { createScriptURL(address: string): string }): unknown };

/** The library starts its threads from addresses in memory, which the page's own policy refuses to any plain text. */
function allowThreads(): void {
  const { trustedTypes } = globalThis as unknown as { trustedTypes: Policies };
  trustedTypes.createPolicy('default', {
    createScriptURL(address) {
      if (address.startsWith('blob:')) return address;
      throw new Error('Only scripts in memory can be started.');
    },
  });
}

export async function hostedMeeting({ token, changed, left }: MeetingOptions): Promise<Meeting> {
  allowThreads();
  const client = await RealtimeKitClient.init({
    authToken: token,
    defaults: {
      audio: false,
      video: false,
      mediaConfiguration: { video: cameraSize, screenshare: { frameRate: { ideal: 10, max: 15 } } },
    },
  }).catch((cause: unknown) => {
    throw new Error('The service that hosts this call could not be reached.', { cause });
  });
  const { self, participants } = client;
  const personOf = (person: typeof self | RTKParticipant): Person => ({
    id: person.id,
    name: person.name,
    microphone: person.audioEnabled ? person.audioTrack : undefined,
    camera: person.videoEnabled ? person.videoTrack : undefined,
    screen: person.screenShareEnabled ? person.screenShareTracks?.video : undefined,
    screenSound: person.screenShareEnabled ? person.screenShareTracks?.audio : undefined,
  });
  const updates = ['audioUpdate', 'videoUpdate', 'screenShareUpdate'] as const;
  for (const update of updates) {
    self.on(update, changed);
    participants.joined.on(update, changed);
  }
  participants.joined.on('participantJoined', changed);
  participants.joined.on('participantLeft', changed);
  self.on('roomLeft', left);

  return {
    join: () => client.join(),
    leave: () => client.leave(),
    get me() {
      return personOf(self);
    },
    get others() {
      return [...participants.joined.values()].map(personOf);
    },
    setMicrophone: (on) => (on ? self.enableAudio() : self.disableAudio()),
    setCamera: (on) => (on ? self.enableVideo() : self.disableVideo()),
    async setScreen(picture) {
      if (!picture) return self.disableScreenShare();
      // The library asks the browser for a screen; the user has chosen one already.
      navigator.mediaDevices.getDisplayMedia = async () => new MediaStream([picture]);
      await self.enableScreenShare();
    },
  };
}
