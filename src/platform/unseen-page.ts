// A page of ours without a window, for what only a browser can read of a file, such as the text of a PDF or the frames
// of a video. It has neither a bridge nor the media of any board, and a process of its own, which goes with it.

import { unseenHost } from './addresses.ts';
import type { FrameProcess, Watch } from './costs.ts';
import type { Devtools } from './devtools.ts';
import { evaluate } from './evaluate.ts';
import type { UnseenPage } from './host.ts';

/** In milliseconds. */
const longestLoad = 10_000;

export async function openUnseenPage(devtools: Devtools, watch: Watch, page: string): Promise<UnseenPage> {
  const { targetId } = await devtools.send('Target.createTarget', { url: 'about:blank', hidden: true });
  const close = async (): Promise<void> => {
    await devtools.send('Target.closeTarget', { targetId }).catch(() => {});
  };
  try {
    const { sessionId } = await devtools.send('Target.attachToTarget', { targetId, flatten: true });
    const run = (script: string, longest?: number) => evaluate(devtools, sessionId, script, { longest });
    await Promise.all([
      devtools.send('Inspector.enable', undefined, sessionId),
      // Else the browser would decode no video for a page that nobody sees.
      devtools.send('Emulation.setFocusEmulationEnabled', { enabled: true }, sessionId),
    ]);
    await devtools.send('Page.navigate', { url: `http://${unseenHost}/${page}/` }, sessionId, longestLoad);
    // From now on it goes nowhere: nobody lets it.
    await devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }, sessionId);
    const loaded = `document.readyState === 'complete' || new Promise((go) => addEventListener('load', () => go(true)))`;
    await run(loaded, longestLoad);
    // Found while the page loads the rest of what it needs.
    const own = watch.processes(sessionId);
    own.catch(() => {});
    return {
      async evaluate(script, costs) {
        if (!costs) return run(script);
        const [{ processId }] = (await own) as [FrameProcess];
        return watch.within(processId, costs, () => run(script));
      },
      close,
    };
  } catch (error) {
    await close();
    throw error;
  }
}
