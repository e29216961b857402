// A desktop of a test's own, which nobody sees: an X server, a window manager, and the pointer's real moves.

import { setTimeout as wait } from 'node:timers/promises';
import { createClient, type Display } from 'x11';
// @ts-expect-error: plain JavaScript, so that a fresh clone can run it.
import { startDisplay } from '../scripts/display.mjs';

type Point = { x: number; y: number };
type Input = {
  ButtonPress: number;
  ButtonRelease: number;
  MotionNotify: number;
  FakeInput(type: number, detail: number, time: number, window: number, x: number, y: number): void;
};

export type Desktop = {
  display: string;
  /** Presses a button of the mouse, 1 is the left one, moves the pointer and lets go. */
  drag(button: number, from: Point, by: Point): Promise<void>;
};

export async function startDesktop(): Promise<Desktop> {
  const display: string = await startDisplay('1920x1200');
  const { client } = await new Promise<Display>((resolve, reject) =>
    createClient({ display }, (error, connected) => (error ? reject(error) : resolve(connected))),
  );
  client.on('error', () => {});
  const input = await new Promise<Input>((resolve, reject) =>
    client.require('xtest', (error, extension) => (error ? reject(error) : resolve(extension as Input))),
  );
  const moveTo = async ({ x, y }: Point): Promise<void> => {
    input.FakeInput(input.MotionNotify, 0, 0, 0, Math.round(x), Math.round(y));
    await wait(20);
  };
  return {
    display,
    async drag(button, from, by) {
      await moveTo(from);
      input.FakeInput(input.ButtonPress, button, 0, 0, 0, 0);
      for (let step = 1; step <= 10; step++)
        await moveTo({ x: from.x + (by.x * step) / 10, y: from.y + (by.y * step) / 10 });
      input.FakeInput(input.ButtonRelease, button, 0, 0, 0, 0);
    },
  };
}
