import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';

declare const links: typeof import('./peer-link.ts');
const page = await openPage(import.meta.url, { links: './peer-link.ts' });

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
      new links.PeerLink({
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
    for (const link of ends) link.close();
    found.push(mara.tracks.screen);
    return found;
  });
  expect(seen).toEqual([64, undefined, undefined]);
});
