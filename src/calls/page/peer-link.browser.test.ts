import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';

declare const link: typeof import('./peer-link.ts');
const page = await openPage(import.meta.url, { link: './peer-link.ts' });

test('a page that tells nonsense of its microphone is one without any', async () => {
  const shown = await page.evaluate(
    async (texts) => {
      const other = new RTCPeerConnection();
      const state = other.createDataChannel('state', { negotiated: true, id: 0 });
      let heard = 0;
      const own = { microphone: undefined, camera: undefined, screen: undefined };
      const send = async ({ description, candidates = [] }: import('./peer-link.ts').Signal) => {
        if (description) {
          await other.setRemoteDescription(description);
          await other.setLocalDescription();
          peer.take({ description: other.localDescription!.toJSON() });
        }
        for (const candidate of candidates) await other.addIceCandidate(candidate);
      };
      const peer = new link.PeerLink({ leads: true, servers: [], own, send, changed: () => heard++ });
      other.onicecandidate = ({ candidate }) => candidate && peer.take({ candidates: [candidate.toJSON()] });
      await new Promise((resolve) => (state.onopen = resolve));
      await new Promise((resolve) => setTimeout(resolve, 200));
      const on: boolean[] = [];
      for (const text of texts) {
        const before = heard;
        state.send(text);
        while (heard === before) await new Promise((resolve) => setTimeout(resolve, 20));
        on.push(!!peer.tracks.microphone);
      }
      return on;
    },
    ['{"microphone":true}', 'null', '{"microphone":true}', '{'],
  );
  expect(shown).toEqual([true, false, true, false]);
});
