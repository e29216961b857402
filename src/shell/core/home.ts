// The Home window, where the user picks what to work on. Without an account that is a new board, a file, or one of
// the boards on this device.

import type { BoardLoad } from '../../boards/board-files.ts';
import type { BoardLibrary } from '../../boards/core/local-boards.ts';
import type { Host, HostWindow } from '../../platform/host.ts';
import { homeBridge } from '../home-bridge.ts';
import { answerWindow } from './answers.ts';
import type { Canvas } from './canvas-window.ts';

type HomeOptions = {
  host: Pick<Host, 'open'>;
  canvas: Pick<Canvas, 'window' | 'sendCommand'>;
  library: BoardLibrary;
  /** Answers false when the user keeps the board that is open. */
  openLocal(id: string): Promise<BoardLoad | false>;
};

/** Answers the function that shows Home: there is one at most. */
export function setUpHome({ host, canvas, library, openLocal }: HomeOptions): () => Promise<void> {
  let home: Promise<HostWindow> | undefined;

  answerWindow(homeBridge.action, async (window, action) => {
    switch (action) {
      case 'signin':
      case 'retry':
        throw new Error('Accounts are not available yet. You can still work on a local canvas.');
      case 'new':
      case 'open':
        await window.destroy();
        return canvas.sendCommand(action);
      case 'dismiss':
        return window.destroy();
      case 'quit':
        return canvas.window().close();
      default:
        throw new Error('Unknown welcome action.');
    }
  });

  answerWindow(homeBridge.localBoards, async (window, action, id) => {
    if (action === 'list') return library.list();
    if (action !== 'open') throw new Error('Choose a local board.');
    const board = await openLocal(String(id));
    if (!board) return false;
    canvas.sendCommand({ type: 'cloud-board', value: board });
    await window.destroy();
    return true;
  });

  async function open(): Promise<HostWindow> {
    const parent = canvas.window();
    const { w, h } = await parent.bounds();
    const window = await host.open({
      page: 'home',
      title: 'Your boards · Quillfen',
      size: { w: Math.max(540, Math.min(1040, w - 64)), h: Math.max(460, Math.min(760, h - 64)) },
      least: { w: 540, h: 460 },
      background: '#f2f3f7',
      frame: false,
      parent,
      bridge: { name: 'welcome', members: homeBridge },
    });
    window.on('closed', () => (home = undefined));
    return window;
  }

  return async () => {
    if (home) return (await home).show();
    home = open();
    await home.catch((error) => {
      home = undefined;
      throw error;
    });
  };
}
