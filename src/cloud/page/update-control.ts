// Updates on Home: a button beside the logo while there is one to install.

import { make } from '../../page/elements.ts';
import type { UpdateState } from '../../updates/update.ts';

const labels: Partial<Record<UpdateState['status'], string>> = {
  available: 'Download and update',
  downloading: 'Downloading update…',
  ready: 'Restart and update',
  installing: 'Installing…',
};

export function addUpdateControl(): void {
  const logo = document.querySelector('header a');
  if (!logo) return;
  const button = make('button', { id: 'home-install-update', type: 'button', className: 'primary', hidden: true });
  const status = make('span', { className: 'home-update-status', role: 'status' });
  logo.after(button, status);
  // Whether a click has to download first; `show` sets it anew with each state.
  let isWaiting = false;

  const show = ({ status: now, version, message }: UpdateState): void => {
    // A state without a label, so one that isn't in `labels`, hides the button and empties the
    // text beside it.
    const label = labels[now];
    isWaiting = now === 'available';
    button.hidden = !label;
    button.textContent = label ?? '';
    button.disabled = now === 'downloading' || now === 'installing';
    button.title = version ? `Install ${version}` : 'Install update';
    status.textContent = label ? message : '';
  };
  button.addEventListener('click', async () => {
    // Disabled before the answer is there, so that a second press can't ask again. Afterwards
    // `show` decides by the new state; after a failure no state comes from the call, so the button
    // is freed by hand.
    button.disabled = true;
    try {
      show(await desk.updates(isWaiting ? 'download' : 'install'));
    } catch {
      status.textContent = 'Could not install. Try again.';
      button.disabled = false;
    }
  });
  // Listens before it asks, so that no change in between is missed.
  desk.onUpdate(show);
  desk.updates('status').then(show, () => {});
}
