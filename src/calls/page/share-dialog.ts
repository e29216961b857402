// What would you like to share? The user chooses a screen or a window; the answer is nothing when he thinks better of it.

import { byId, make } from '../../page/elements.ts';
import type { Source } from '../bridge.ts';

export function chooseSource(sources: readonly Source[]): Promise<Source | undefined> {
  const dialog = byId<HTMLDialogElement>('share-dialog');
  return new Promise((resolve) => {
    let chosen: Source | undefined;
    const choices = sources.map((source) =>
      make(
        'button',
        {
          type: 'button',
          className: 'source',
          title: source.name,
          onclick: () => {
            chosen = source;
            dialog.close();
          },
        },
        make('img', { src: source.thumbnail, alt: '' }),
        make('span', {}, source.name),
      ),
    );
    byId('sources').replaceChildren(...choices);
    dialog.onclose = () => resolve(chosen);
    dialog.showModal();
    choices[0]?.focus({ focusVisible: false } as FocusOptions);
  });
}
