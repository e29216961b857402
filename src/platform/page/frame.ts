// Frames hold other people's pages. What no content policy keeps them from is taken away here.

export function guardFrame(): void {
  for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) Reflect.deleteProperty(window, name);

  // A link that opens a window sends its request before the window can be refused. The page may put functions of its
  // own in the place of the browser's, so those are kept from the start.
  const { apply } = Reflect;
  const { preventDefault } = Event.prototype;
  const getter = (name: keyof MouseEvent) => Object.getOwnPropertyDescriptor(MouseEvent.prototype, name)!.get!;
  const [ctrl, meta, shift, alt] = [getter('ctrlKey'), getter('metaKey'), getter('shiftKey'), getter('altKey')];
  const isDown = (key: () => unknown, event: Event) => apply(key, event, []);
  const cancel = (event: Event): void => apply(preventDefault, event, []);
  addEventListener('auxclick', cancel, true);
  addEventListener('contextmenu', cancel, true);
  addEventListener(
    'click',
    (event) => {
      if (isDown(ctrl, event) || isDown(meta, event) || isDown(shift, event) || isDown(alt, event)) cancel(event);
    },
    true,
  );
}
