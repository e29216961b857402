// A desktop of a test's own, which nobody sees: an X server, a window manager, and the pointer's real moves.

import { setTimeout as wait } from 'node:timers/promises';
import type { Client } from 'x11';
// @ts-expect-error: plain JavaScript, so that a fresh clone can run it.
import { startDisplay } from '../scripts/display.mjs';
import { openDisplay, X11 } from '../src/platform/x11.ts';

type Point = { x: number; y: number };
type Input = {
  KeyPress: number;
  KeyRelease: number;
  ButtonPress: number;
  ButtonRelease: number;
  MotionNotify: number;
  FakeInput(type: number, detail: number, time: number, window: number, x: number, y: number): void;
};

/** What only other programs do. */
type Windows = { CreateWindow(window: number, ...rest: unknown[]): void; DestroyWindow(window: number): void };

export type Desktop = {
  display: string;
  /** Presses a button of the mouse, 1 is the left one, moves the pointer and lets go. */
  drag(button: number, from: Point, by: Point): Promise<void>;
  /** Presses keys together, in this order. */
  press(...names: (keyof typeof keys)[]): Promise<void>;
  /** Another program opens a small window, which has the keyboard until it closes. Answers how to close it. */
  openOther(): () => void;
  /** How many points of the screen have about this colour, red, green and blue. */
  pointsOf(colour: readonly number[]): Promise<number>;
};

/** As every X server of this kind numbers them. */
const keys = { Control: 37, i: 31, Escape: 9 };
const size = { w: 1920, h: 1200 };

/** Resolves when the window manager works: what opened before it would get neither its place nor the keys. */
async function managed(client: Client, root: number): Promise<void> {
  const mark = await new Promise<number>((resolve, reject) =>
    client.InternAtom(false, '_NET_SUPPORTING_WM_CHECK', (error, atom) => (error ? reject(error) : resolve(atom))),
  );
  const isThere = () =>
    new Promise<boolean>((resolve) =>
      client.GetProperty(0, root, mark, 0, 0, 1, (error, found) => resolve(!error && found.data.length > 0)),
    );
  while (!(await isThere())) await wait(20);
}

export async function startDesktop(): Promise<Desktop> {
  const display: string = await startDisplay(`${size.w}x${size.h}`);
  const { client, screen: screens } = await openDisplay(display);
  client.on('error', () => {});
  const input = await new Promise<Input>((resolve, reject) =>
    client.require('xtest', (error, extension) => (error ? reject(error) : resolve(extension as Input))),
  );
  await managed(client, screens[0].root);
  const screen = (await X11.connect(display))!;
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
      // A hand comes to rest before it lets go, and what it holds has followed by then.
      await wait(200);
      input.FakeInput(input.ButtonRelease, button, 0, 0, 0, 0);
    },
    async press(...names) {
      for (const name of names) input.FakeInput(input.KeyPress, keys[name], 0, 0, 0, 0);
      for (const name of names.reverse()) input.FakeInput(input.KeyRelease, keys[name], 0, 0, 0, 0);
    },
    openOther() {
      const program = client as typeof client & Windows;
      const window = client.AllocID();
      program.CreateWindow(window, screens[0].root, 0, 0, 100, 100, 0, 0, 0, 0, {});
      client.MapWindow(window);
      return () => program.DestroyWindow(window);
    },
    async pointsOf(colour) {
      const picture = await screen.picture(0, 0, size.w, size.h);
      let points = 0;
      for (let at = 0; at < picture.length; at += 3)
        if (colour.every((value, i) => Math.abs(picture[at + i]! - value) < 12)) points++;
      return points;
    },
  };
}
