// Keeps the application up to date: it looks for a new version now and then and loads it at once, but installs it only
// when the user says so and nothing is at risk.

import { setTimeout as wait } from 'node:timers/promises';
import type { ShowDialog } from '../../chrome/core/message-box.ts';
import { succeeds } from '../../model/succeeds.ts';
import type { HostWindow } from '../../platform/host.ts';
import type { UpdateState } from '../update.ts';
import type { Updater } from './updater.ts';

type Options = {
  /** Without one, this copy isn't updated; `why` says so. */
  updater: Updater | undefined;
  why: string;
  current: string;
  /** Why the application can't end now, as a sentence. */
  isBusy(): Promise<string | null>;
  showDialog: ShowDialog;
  tell(state: UpdateState): void;
  /** Saves the board for a user who looks at Home. */
  prepareHomeInstall(): Promise<void>;
  /** The application may end without a question, or no longer. */
  allowEnd(isAllowed: boolean): void;
  quit(): unknown;
};

const notInstalled = 'Could not install the update. Your app has been kept. Try again.';

export function appUpdates(options: Options) {
  const { updater, why, current, isBusy, showDialog, tell, prepareHomeInstall, allowEnd, quit } = options;
  let state: UpdateState = {
    ...{ status: updater ? 'idle' : 'portable', current, channel: 'beta' },
    ...{ version: null, notes: '', percent: 0, message: why },
  };
  let isWorking = false;
  const set = (change: Partial<UpdateState>): UpdateState => {
    state = { ...state, ...change };
    tell(state);
    return state;
  };

  async function check(): Promise<void> {
    if (!updater || isWorking || !['idle', 'current', 'error'].includes(state.status)) return;
    isWorking = true;
    set({ status: 'checking', message: '' });
    try {
      const offer = await updater.check();
      if (offer) set({ status: 'available', ...offer, percent: 0 });
      else set({ status: 'current', version: null });
    } catch {
      set({ status: 'error', message: 'Could not check for updates. Please try again.' });
    }
    isWorking = false;
    await download();
  }

  async function download(): Promise<void> {
    if (!updater || isWorking || state.status !== 'available') return;
    isWorking = true;
    set({ status: 'downloading', message: '', percent: 0 });
    try {
      await updater.download((part) => {
        const percent = Math.round(part);
        if (percent !== state.percent) set({ percent });
      });
      set({ status: 'ready', percent: 100 });
    } catch {
      const message = 'The update is available, but its download could not finish. Try downloading again.';
      set({ status: 'available', message });
    }
    isWorking = false;
  }

  async function install(from: HostWindow, isHome: boolean): Promise<UpdateState> {
    if (!updater || state.status !== 'ready') return state;
    if (isHome) {
      const isSaved = await succeeds(prepareHomeInstall());
      if (!isSaved) return set({ message: 'Could not save your board. Keep editing and try again.' });
    }
    const before = await isBusy();
    if (before) return set({ message: before });
    const { response } = await showDialog(from, {
      title: 'Update Quillfen',
      message: `Restart to install ${state.version}?`,
      detail: 'Your boards, preferences and recovery files will be kept.',
      buttons: ['Later', 'Restart and update'],
    });
    if (response !== 1 || state.status !== 'ready') return state;
    const now = await isBusy();
    if (now) return set({ message: now });
    set({ status: 'installing', message: 'Board saved. Restarting to install the update…' });
    await wait(150);
    try {
      await updater.install();
      allowEnd(true);
      await quit();
    } catch {
      // The application lives on, and closing it asks for unsaved work again.
      allowEnd(false);
      set({ status: 'error', message: notInstalled });
    }
    return state;
  }

  return {
    check,
    state: () => state,
    /** Answers a window that may ask. */
    async answer(action: string, from: HostWindow, isHome: boolean): Promise<UpdateState> {
      if (action === 'check') void check();
      else if (action === 'download') void download();
      else if (action === 'install') return install(from, isHome);
      else if (action !== 'status') throw new Error('Unknown update action.');
      return state;
    },
    /** Looks soon after the start, and every four hours. */
    start(): void {
      if (!updater) return;
      setTimeout(check, 20_000).unref();
      setInterval(check, 14_400_000).unref();
    },
  };
}
