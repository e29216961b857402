// A sound on the board: its name and the browser's own player, which loads nothing before it is played.

import type { Item } from '../../../model/scene.ts';
import { closePlayer, make } from '../../../page/elements.ts';
import { loadable } from '../../../page/loadable.ts';
import { assets } from '../board/scene.ts';
import type { Face, Kind } from '../view/items.ts';
import { showMediaError } from './media-error.ts';

export const audio: Kind = {
  fits: (item) => item.type === 'audio',
  madeOf: (item) => item.assetId,
  make: makeAudio,
};

/** What can't be seen isn't heard. */
const outOfView = new IntersectionObserver((entries) => {
  // One observer serves all the players. It notices a player that leaves the view, but not a tab
  // that is hidden, which is why each player also listens for `visibilitychange`.
  for (const { isIntersecting, target } of entries) if (!isIntersecting) (target as HTMLAudioElement).pause();
});

function makeAudio(item: Item, element: HTMLElement): Face {
  const name = make('div', { className: 'audio-name one-line' });
  const player = make('audio', { controls: true, preload: 'none' });
  const asset = assets.get(item.assetId ?? '');
  const sentence = 'This sound could not be loaded. ';
  // With `preload` at none, a broken sound may show itself only once someone presses play. The
  // callback loads it again.
  player.addEventListener('error', () => showMediaError(element, sentence, () => player.load()));
  if (asset) player.src = loadable(asset.url);
  else showMediaError(element, sentence);

  const pauseWhenHidden = (): void => {
    if (document.hidden) player.pause();
  };
  document.addEventListener('visibilitychange', pauseWhenHidden);
  outOfView.observe(player);

  const draw = (): void => {
    // The name is kept on one line, so the title holds it in full, and the label tells screen
    // readers which player this is.
    name.textContent = name.title = player.ariaLabel = item.name;
  };
  draw();
  element.classList.add('audio-reference');
  element.append(name, player);
  return {
    draw,
    // The observer and the document outlast this element and would hold on to the player. Removing
    // the listener takes the same function that was added.
    end() {
      outOfView.unobserve(player);
      document.removeEventListener('visibilitychange', pauseWhenHidden);
      player.pause();
      closePlayer(player);
    },
  };
}
