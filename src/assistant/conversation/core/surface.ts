// The window of the conversation's own. Its page and the one beside the board are never there at once: the one that goes
// leaves its view here, what is half written included, and the next one takes it up.

import { setTimeout as wait } from 'node:timers/promises';
import { isColor } from '../../../model/colors.ts';
import { type Fields, fields } from '../../../model/reading.ts';
import type { Host, HostWindow } from '../../../platform/host.ts';
import type { SurfaceNews } from '../../bridge.ts';
import type { Routes } from '../requests.ts';
import { requireMovable } from '../view.ts';

export type SurfaceOptions = {
  host: Pick<Host, 'open'>;
  /** The board's window. */
  getWindow(): HostWindow;
  getOwner(): Promise<string>;
  /** Tells the board's page. */
  tell(news: SurfaceNews): void;
  /** The address of the conversation's page. */
  url(): string;
};

export type Surface = {
  /** Brings the window to the front. Answers whether there is one. */
  focus(): Promise<boolean>;
  /** Asks there for a widget. */
  compose(prompt: string, email: boolean): Promise<void>;
  /** Closes the window if it is another user's than this one's. */
  keepFor(user: string | undefined): Promise<void>;
  route(owner: string, request: Routes['surface']['sent']): Promise<Routes['surface']['answered']>;
};

/** In milliseconds, so that the page has its answer before it is closed. */
const farewell = 50;

/** Once it knows where it stands, the page has its colours, too. After five seconds, whoever waits sees what there is. */
const drawn = `new Promise((done) => {
  const look = () => (document.body?.matches('.popout') || performance.now() > 5000 ? done() : setTimeout(look, 10));
  look();
})`;

export function createSurface({ host, getWindow, getOwner, tell, url }: SurfaceOptions): Surface {
  let detached: HostWindow | undefined;
  let opening: Promise<void> | undefined;
  let view: Fields | undefined;
  let owner: string | undefined;
  let isMoving = false;

  const keep = (given: unknown): void => {
    requireMovable(given);
    view = given;
  };

  async function popOut(): Promise<void> {
    let isAnswering = true;
    let isShown = false;
    const { origin } = new URL(url());
    const surface = fields(view?.['theme'])['--canvas-surface'];
    let window: HostWindow | undefined;
    try {
      await host.open({
        page: 'loading',
        title: 'Quillfen · Assistant',
        size: { w: 960, h: 900 },
        least: { w: 420, h: 480 },
        background: isColor(surface) ? surface : '#202122',
        frame: true,
        hidden: true,
        themed: false,
        site: { origin, partition: 'assistant' },
        async begin(opened) {
          // The page asks at once whether it stands here.
          detached = window = opened;
          opened.mayGo = (address) => address.split('#')[0] === `${origin}/`;
          opened.on('closed', () => {
            if (detached === opened) detached = undefined;
            if (isShown) tell({ surface: 'dock' });
          });
          for (const news of ['crashed', 'hung', 'answering'] as const)
            opened.on(news, () => (isAnswering = news === 'answering'));
          await opened.load(url());
          await opened.evaluate(drawn);
        },
      });
    } catch (error) {
      await window?.destroy();
      throw error;
    }
    const opened = window!;
    opened.beforeClose = async () => {
      await dock(isAnswering).catch(() => opened.show());
      return false;
    };
    await opened.show();
    isShown = true;
    tell({ surface: 'popout' });
  }

  /** Back beside the board. A page that doesn't answer any more can't hold its window open. */
  async function dock(isAnswering = true): Promise<void> {
    const window = detached;
    if (!window || isMoving) return;
    isMoving = true;
    try {
      if (isAnswering && (await getOwner()) === owner) {
        const left = await window.evaluate('globalThis.assistantSurface?.snapshot()');
        if (left) keep(left);
      }
      await window.destroy();
      await getWindow().show();
    } finally {
      isMoving = false;
    }
  }

  return {
    async focus() {
      await opening?.catch(() => {});
      await detached?.show();
      return !!detached;
    },
    async compose(prompt, email) {
      await detached?.evaluate(`assistantSurface.compose(${JSON.stringify(String(prompt))}, ${email === true})`);
    },
    async keepFor(user) {
      if (user === owner) return;
      view = undefined;
      await detached?.destroy();
    },
    async route(asking, request) {
      if (asking !== owner) {
        view = undefined;
        owner = asking;
        await detached?.destroy();
      }
      switch (request.action) {
        case 'state': {
          const left = view;
          view = undefined;
          return { ...(left && { view: left }), detached: !!detached };
        }
        case 'dock':
          if (request.view) keep(request.view);
          void wait(farewell)
            .then(() => dock())
            .catch(() => {});
          return {};
        case 'popout':
          keep(request.view);
          if (detached && !opening) await detached.show();
          else await (opening ??= popOut().finally(() => (opening = undefined)));
          return {};
        default:
          throw new Error('Unknown Assistant window action.');
      }
    },
  };
}
