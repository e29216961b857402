// One's own picture lies in a corner of the window, and can be dragged to another one.

type Corner = { readonly isLeft: boolean; readonly isTop: boolean };

export function installOwnPicture(picture: HTMLElement): void {
  let grip: { x: number; y: number } | undefined;
  const rest = ({ isLeft, isTop }: Corner): void => {
    picture.dataset['corner'] = `${isTop ? 'top' : 'bottom'}-${isLeft ? 'left' : 'right'}`;
    // The drag offset must go, or it would shift the picture away from its new corner.
    picture.style.translate = '';
  };
  rest({ isLeft: false, isTop: false });
  picture.onpointerdown = (event) => {
    grip = { x: event.clientX, y: event.clientY };
    // Moves keep coming here even when the pointer outruns the picture.
    picture.setPointerCapture(event.pointerId);
  };
  picture.onpointermove = ({ clientX, clientY }) => {
    if (grip) picture.style.translate = `${clientX - grip.x}px ${clientY - grip.y}px`;
  };
  picture.onpointerup = ({ clientX, clientY }) => {
    // The pointer decides: in a window of 800 by 600, letting go at 500, 100 gives "top-right".
    if (grip) rest({ isLeft: clientX < innerWidth / 2, isTop: clientY < innerHeight / 2 });
    grip = undefined;
  };
  // A cancelled drag chooses no corner; the picture returns to the one it had.
  picture.onpointercancel = () => {
    grip = undefined;
    picture.style.translate = '';
  };
}
