import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';
import { holdWaits } from '../../../tests/waits.ts';

declare const link: typeof import('./peer-link.ts');
declare const near: import('./peer-link.ts').PeerLink;
declare const far: import('./peer-link.ts').PeerLink;
declare const meet: () => void;
const page = await openPage(import.meta.url, { link: './peer-link.ts' });

test('a page that tells nonsense of its microphone is one without any', async () => {
  const shown = await page.evaluate(
    async (texts) => {
      const other = new RTCPeerConnection();
      const state = other.createDataChannel('state', { negotiated: true, id: 0 });
      const own = { microphone: undefined, camera: undefined, screen: undefined };
      const send = async ({ description, candidates = [] }: import('./peer-link.ts').Signal) => {
        if (description) {
          await other.setRemoteDescription(description);
          await other.setLocalDescription();
          peer.take({ description: other.localDescription!.toJSON() });
        }
        for (const candidate of candidates) await other.addIceCandidate(candidate);
      };
      const peer = new link.PeerLink({ leads: true, servers: [], own, send, changed: () => {} });
      other.onicecandidate = ({ candidate }) => candidate && peer.take({ candidates: [candidate.toJSON()] });
      await new Promise((resolve) => (state.onopen = resolve));
      // What is said before the other end is open gets lost.
      for (const [text, isOn] of texts)
        while (!!peer.tracks.microphone !== isOn) {
          state.send(text);
          await new Promise((resolve) => setTimeout(resolve, 20));
        }
      return true;
    },
    [
      ['{"microphone":true}', true],
      ['null', false],
      ['{"microphone":true}', true],
      ['{', false],
    ] as const,
  );
  expect(shown).toBe(true);
});

test('two people find each other though the first signals get lost, and see what is switched on', async () => {
  const seen = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 48 });
    const context = canvas.getContext('2d')!;
    const drawing = setInterval(() => context.fillRect(0, 0, Math.random() * 64, 48), 50);
    const [picture] = canvas.captureStream(20).getTracks();
    const none = { microphone: undefined, camera: undefined, screen: undefined };
    const ends: import('./peer-link.ts').PeerLink[] = [];
    let losses = 3;
    const end = (me: number) =>
      new link.PeerLink({
        ...{ leads: me === 0, servers: [], own: none, changed: () => {} },
        async send(signal) {
          if (losses-- > 0) throw new Error('The network is away.');
          ends[1 - me]!.take(structuredClone(signal));
        },
      });
    ends.push(end(0), end(1));
    const [mara, ilse] = ends as [import('./peer-link.ts').PeerLink, import('./peer-link.ts').PeerLink];
    const until = async (holds: () => unknown) => {
      while (!holds()) await new Promise((resolve) => setTimeout(resolve, 20));
    };
    const found: unknown[] = [];
    mara.show({ ...none, camera: picture });
    await until(() => ilse.tracks.camera);
    const video = Object.assign(document.createElement('video'), { muted: true });
    video.srcObject = new MediaStream([ilse.tracks.camera!]);
    void video.play();
    await until(() => video.getVideoPlaybackQuality().totalVideoFrames > 5);
    found.push(video.videoWidth, ilse.tracks.screen);
    mara.show(none);
    await until(() => !ilse.tracks.camera);
    // The other way, on another line.
    ilse.show({ ...none, screen: picture });
    await until(() => mara.tracks.screen);
    clearInterval(drawing);
    for (const end of ends) end.close();
    found.push(mara.tracks.screen);
    return found;
  });
  expect(seen).toEqual([64, undefined, undefined]);
});

test('two who can’t reach each other learn it, and no longer once they can', async () => {
  const pass = await holdWaits(page, 10_000);
  const isCutOff = () => page.evaluate(() => [near, far].map((end) => end.isCutOff));
  await page.evaluate(() => {
    const own = { microphone: undefined, camera: undefined, screen: undefined };
    const held: (() => void)[] = [];
    const end = (leads: boolean, other: () => import('./peer-link.ts').PeerLink) =>
      new link.PeerLink({
        ...{ leads, own, servers: [], changed: () => {} },
        send: async (signal) => void held.push(() => other().take(structuredClone(signal))),
      });
    const near = end(true, () => far);
    const far = end(false, () => near);
    const meet = () => setInterval(() => held.shift()?.(), 10);
    Object.assign(globalThis, { near, far, meet });
  });
  expect(await isCutOff()).toEqual([false, false]);
  await pass(12_000);
  expect(await isCutOff()).toEqual([true, true]);
  await page.evaluate(() => void meet());
  await expect.poll(isCutOff).toEqual([false, false]);
});
