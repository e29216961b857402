// A dialog that shows how far something has come. It stays until that has ended, one way or the other.

import { sentence } from '../../../bridge/bridge.ts';
import type { ImportProgress } from '../../../bridge/progress.ts';
import { button, cancelButton, closedWith, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';

export type ProgressDialog = {
  tell(progress: ImportProgress): void;
  /** Shows why it failed, until the user closes the dialog. Answers whether he wants to try again, if he is asked. */
  fail(error: unknown, heading?: string, mayRetry?: boolean): Promise<boolean>;
  end(): void;
};

export function openProgress(title: string, first: string): ProgressDialog {
  const text = make('p', { role: 'status', dir: 'auto' }, first);
  const bar = make('progress', { max: 100, ariaLabel: 'Progress' });
  const dialog = openDialog(title, bar, text);
  dialog.setAttribute('closedby', 'none');
  const stay = (event: Event): void => event.preventDefault();
  dialog.addEventListener('cancel', stay);
  return {
    tell(progress) {
      text.textContent = progressText(progress);
      const percent = percentOf(progress);
      if (percent === undefined) bar.removeAttribute('value');
      else bar.value = percent;
    },
    fail(error, heading = title, mayRetry = false) {
      dialog.removeEventListener('cancel', stay);
      dialog.removeAttribute('closedby');
      dialog.querySelector('h2')!.textContent = dialog.ariaLabel = heading;
      text.textContent = sentence(error);
      const buttons = [cancelButton('Close')];
      if (mayRetry) buttons.push(button('Retry', () => dialog.close('retry'), { className: 'primary' }));
      bar.remove();
      dialog.append(make('footer', {}, ...buttons));
      buttons.at(-1)!.focus();
      return closedWith(dialog, 'retry');
    },
    end: () => dialog.close(),
  };
}

const percentOf = ({ loaded = 0, total = 0 }: ImportProgress): number | undefined =>
  total > 0 ? Math.min(100, Math.round((loaded / total) * 100)) : undefined;

/** "Downloading · 40% · 12.5 MB" */
function progressText(progress: ImportProgress): string {
  const { stage, loaded } = progress;
  const percent = percentOf(progress);
  const size = loaded ? ` · ${(loaded / 1_048_576).toFixed(1)} MB` : '';
  return `${stage}${percent === undefined ? '…' : ` · ${percent}%`}${size}`;
}
