// The screens, the pointer on them, and what they show.

import type { HiddenPage } from './hidden-page.ts';
import type { Display, Screen } from './host.ts';
import type { X11 } from './x11.ts';

const list = `async () => {
  const { screens } = await getScreenDetails();
  return screens.map(({ left, top, width, height, devicePixelRatio }, index) => ({
    id: String(index), bounds: { x: left, y: top, w: width, h: height }, scale: devicePixelRatio }));
}`;

export function systemScreen(
  page: HiddenPage,
  x11: X11 | undefined,
  lastPointer: () => { x: number; y: number },
): Screen {
  const displays = () => page.run<[], Display[]>(list);
  const source = (): X11 => {
    // Under Wayland the X server shows none of the other windows.
    if (!x11 || process.env['WAYLAND_DISPLAY'])
      throw new Error('This computer lets no program take a picture of its screen.');
    return x11;
  };
  return {
    displays,
    async pointer() {
      if (!x11) return lastPointer();
      const { x, y } = await x11.pointer();
      const scale = (await displays())[0]?.scale ?? 1;
      return { x: x / scale, y: y / scale };
    },
    requireCapture: () => void source(),
    async capture() {
      const server = source();
      const { default: sharp } = await import('sharp');
      return Promise.all(
        (await displays()).map(async ({ id, bounds, scale }) => {
          const [x, y, width, height] = [bounds.x, bounds.y, bounds.w, bounds.h].map((n) => Math.round(n * scale)) as [
            number,
            number,
            number,
            number,
          ];
          const pixels = await server.picture(x, y, width, height);
          return {
            display: id,
            png: await sharp(pixels, { raw: { width, height, channels: 3 } })
              .png({ compressionLevel: 2 })
              .toBuffer(),
          };
        }),
      );
    },
  };
}
