// The sound of a call that nobody has answered yet.

let sound: HTMLAudioElement | undefined;

export const isRinging = (): boolean => !!sound;

export function ring(name: 'calling' | 'ringing'): void {
  stopRing();
  sound = Object.assign(new Audio(`mobile-sounds/${name}.wav`), { loop: true });
  // Without loudspeakers the window is all there is.
  sound.play().catch(() => {});
}

export function stopRing(): void {
  sound?.pause();
  sound = undefined;
}
