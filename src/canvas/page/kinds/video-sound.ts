// Muting and volume of a board video are one setting with two handles: what is muted stands at no volume, and a volume
// above none unmutes. The volume from before comes back with the sound.

import { clamp } from '../../../model/clamp.ts';
import type { Playback } from '../../../model/scene.ts';
import type { Player } from './players.ts';

/** Starts the player as it was left: a video that has never played is silent. */
export function configureVideoAudio(player: Player, playback: Partial<Playback> = {}): void {
  const { muted = true, volume = 1, unmutedVolume } = playback;
  player.unmutedVolume = clamp(unmutedVolume || volume || 1, 0.01, 1);
  player.muted = player.defaultMuted = muted || volume === 0;
  player.volume = muted ? 0 : volume;

  let last = { muted: player.muted, volume: player.volume };
  player.addEventListener('volumechange', () => {
    const was = last;
    if (player.muted !== was.muted) {
      if (player.muted) {
        player.unmutedVolume = player.volume || player.unmutedVolume;
        player.volume = 0;
      } else if (!player.volume) player.volume = player.unmutedVolume ?? 1;
    } else if (player.volume !== was.volume) {
      player.unmutedVolume = player.volume || player.unmutedVolume;
      player.muted = !player.volume;
    }
    // Read after the writes above: their own events then find nothing new.
    last = { muted: player.muted, volume: player.volume };
  });
}
