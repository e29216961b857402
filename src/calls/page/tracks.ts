/** Shows or plays another track, if it is another. */
export function play(player: HTMLMediaElement, track: MediaStreamTrack | undefined): void {
  const [now] = (player.srcObject as MediaStream | null)?.getTracks() ?? [];
  if (now === track) return;
  player.srcObject = track ? new MediaStream([track]) : null;
  // Refused while the window is closing; the next change tries again.
  if (track) player.play().catch(() => {});
}
