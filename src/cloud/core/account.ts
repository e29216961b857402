// Home, and the ways from the service's pages in it to the canvas and back.

import { answer } from '../../core/answers.ts';
import { spoken } from '../../core/file-failure.ts';
import type { Host, HostWindow } from '../../platform/host.ts';
import { type HomeAction, homeBridge, sitePageBridge } from '../home-bridge.ts';
import type { Api } from './api.ts';
import { homeWindow, partition } from './home-window.ts';
import { testOrigin } from './service-address.ts';
import { homeSignIn, type SignInOptions } from './sign-in.ts';

export type AccountOptions = SignInOptions & {
  host: Pick<Host, 'open'>;
  background(): string;
  /** The source of what runs beside the service's pages. */
  siteScript: string;
  /** The board's window. */
  getParent(): HostWindow;
  /** Begins a board on this computer, or asks for one. */
  onLocal(wish: 'new' | 'open'): void;
  /** Opens the dialog for reports. */
  onReport(): void;
  /** Opens a team board on the canvas; false when the canvas stays as it is. */
  onBoard(board: string): Promise<boolean>;
};

export type CloudAccount = ReturnType<typeof setupCloudAccount>;

const boardPath = /^\/boards\/([\w-]{36})(?:\?|$)/;

export function setupCloudAccount(options: AccountOptions) {
  const { host, session, address, showDialog, getParent, onLocal, onReport, onBoard } = options;
  /** The board that the user has gone to while `create` waits. */
  let chosen: string | undefined;

  const home = homeWindow({
    host,
    parent: getParent,
    background: options.background,
    address,
    site: { partition, script: options.siteScript, bridge: { name: 'desk', members: sitePageBridge } },
    mayGo(path) {
      const [, board] = boardPath.exec(path) ?? [];
      if (board) void openFromHome(board);
      if (!path.startsWith('/desktop/')) return !board;
      if (Object.hasOwn(exits, path)) void home.close().then(exits[path]);
      return false;
    },
    arrived(path) {
      if (/^\/(\?|$)/.test(path)) void signIn.leave();
    },
    // The service of this computer may only have ended, because nobody has used it for a while.
    lost: () =>
      void home
        .turnTo('loading')
        .then(() => signIn.connect())
        .catch(signIn.fail),
    // Browsers keep cookies on the disk, and not all of them encrypt them well.
    leave: (window) => signIn.setCookie(window, '', -1),
  });
  const signIn = homeSignIn(home, options);

  /** Addresses of the service's pages that lead back to the application. */
  const exits: Record<string, () => void> = {
    '/desktop/quit': () => {},
    '/desktop/local': () => onLocal('new'),
    '/desktop/report': () => onReport(),
    '/desktop/close-app': () => getParent().close(),
  };

  async function openFromHome(board: string): Promise<void> {
    chosen = board;
    try {
      await home.turnTo('loading');
      if (await onBoard(board)) return await home.close();
    } catch (error) {
      const question = { title: 'Could not open board', message: spoken(error), buttons: ['Okay'] };
      await showDialog(home.current(), question);
    }
    await home.visit('/account').catch(signIn.fail);
  }

  const welcomeActions: Record<HomeAction, () => unknown> = {
    signin: () => signIn.connect(true),
    retry: () => signIn.connect(),
    new: () => leaveFor('new'),
    open: () => leaveFor('open'),
    dismiss: () => home.close(),
    quit: () => getParent().close(),
  };
  async function leaveFor(wish: 'new' | 'open'): Promise<void> {
    await home.close();
    onLocal(wish);
  }

  answer(homeBridge.action, async (action) => {
    const shown = home.current()?.shown();
    if (shown !== 'home' && shown !== 'loading') throw new Error('Unavailable outside the welcome page.');
    if (!Object.hasOwn(welcomeActions, action)) throw new Error('Unknown welcome action.');
    if (shown === 'loading' && !['retry', 'dismiss', 'quit'].includes(action))
      throw new Error('Wait for the board to finish opening.');
    await welcomeActions[action]();
  });

  /** Shows a page of the service, after a sign-in if need be. */
  async function showPage(path: string): Promise<void> {
    const isThere = home.path() !== undefined;
    await signIn.show(path);
    if (isThere) await home.visit(path).catch(signIn.fail);
  }

  return Object.assign(() => signIn.show(), {
    /** Makes the first opening of Home as fast as the later ones, for whoever will see boards there. */
    async prepare(): Promise<void> {
      if (await session.token()) await host.prepareSite(partition);
    },
    api: session.api as Api,
    accountId: session.accountId,
    getWindow: home.current,
    close: home.close,
    showsBoards: home.showsBoards,
    /** There is another board in that list. */
    async readBoards(): Promise<void> {
      if (home.showsBoards()) await home.visitAgain();
    },
    /** Something has opened on the board, which Home would cover. */
    async uncoverBoard(): Promise<void> {
      if (home.showsBoards()) await home.close();
    },
    async access(board: string): Promise<void> {
      if (!/^[\w-]{36}$/.test(board)) throw new Error('Invalid board.');
      await showPage(`/boards/${board}/access`);
    },
    profile: () => showPage('/profile'),
    /** Members and invitations. */
    people: () => showPage('/people'),
    /** Answers the board that was made, which opens by itself; nothing if the user has made none. */
    async create(): Promise<string | undefined> {
      chosen = undefined;
      await showPage('/boards/new');
      const closed = home.isClosed();
      if (!closed.aborted) await new Promise((resolve) => closed.addEventListener('abort', resolve));
      return chosen;
    },
    /** Opens a team board from the canvas, which says that it is on its way; so does Home if it shows. */
    async openBoard(board: string): Promise<boolean> {
      if (testOrigin() || !home.current()) return onBoard(board);
      await home.turnTo('loading');
      let isOpen = false;
      try {
        isOpen = await onBoard(board);
      } finally {
        if (isOpen) await home.close();
        else void home.visit('/account').catch(signIn.fail);
      }
      return isOpen;
    },
  });
}
