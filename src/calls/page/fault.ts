// What went wrong in a call: it stays in the status line for as long as it takes to read it.

import { sentence } from '../../bridge/bridge.ts';

const reading = 8000;

/** Why a call ends by itself. Its window stays for so many milliseconds, or nobody would know. */
export const lost = { text: 'Call connection lost.', reading: 3000 };

export type Fault = {
  /** Empty when all is well. */
  readonly text: string;
  tell(error: unknown): void;
};

/** `draw` writes the status line anew. */
export function faultOf(draw: () => void): Fault {
  let text = '';
  let timer = 0;
  return {
    get text() {
      return text;
    },
    tell(error) {
      console.error(error);
      text = sentence(error);
      draw();
      clearTimeout(timer);
      timer = window.setTimeout(() => {
        text = '';
        draw();
      }, reading);
    },
  };
}
