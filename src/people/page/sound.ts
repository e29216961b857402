// What is heard when there is something new. The core says when.

import { preferences, preferencesChanged } from './news.ts';

export function installSound(): void {
  let sound: HTMLAudioElement | undefined;
  const stop = (): void => {
    sound?.pause();
    if (sound) sound.currentTime = 0;
  };
  board.onDing(() => {
    stop();
    sound ??= new Audio('mobile-sounds/notification.wav');
    // Without a sound device there is none.
    sound.play().catch(() => {});
  });
  preferencesChanged.hear(() => {
    if (!preferences().sounds) stop();
  });
  addEventListener('pagehide', stop);
}
