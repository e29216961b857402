// Short questions of the core, in a window that looks like the application. The box has a page and a process of its
// own, so it answers even while the board is busy.

import { answerWindow } from '../../core/answers.ts';
import type { Host, HostWindow } from '../../platform/host.ts';
import { dialogBridge, type Question } from '../message-box-bridge.ts';
import { windowBackground } from './app-theme.ts';

/** `signal` takes the question back, which counts as a cancel. */
export type ShowDialog = (
  parent: HostWindow | undefined,
  question: Partial<Question>,
  signal?: AbortSignal,
) => Promise<{ response: number }>;

type Pending = { question: Question; complete(response: number): void };

/** Answers the function that asks. It never fails: whatever goes wrong counts as a cancel. */
export function messageBoxes(host: Pick<Host, 'open'>): ShowDialog {
  const pending = new Map<HostWindow, Pending>();

  answerWindow(dialogBridge.config, (window) => pending.get(window)?.question ?? unavailable());
  answerWindow(dialogBridge.answer, (window, button) => {
    const box = pending.get(window);
    if (box && Number.isInteger(button) && button >= 0 && button < box.question.buttons.length) box.complete(button);
  });

  return async (parent, asked, signal) => {
    const question = complete(asked);
    const window = await host
      .open({
        page: 'dialog',
        title: question.title,
        size: { w: 540, h: 320 },
        background: windowBackground(),
        frame: false,
        resizable: false,
        inTaskbar: false,
        // Or a board that is kept on top would hide the question about it.
        onTop: parent?.isOpen() && parent.isOnTop(),
        ...(parent?.isOpen() && { parent }),
        bridge: { name: 'canvasDialog', members: dialogBridge },
      })
      .catch(() => undefined);
    if (!window) return { response: question.cancelId };
    const response = await new Promise<number>((resolve) => {
      pending.set(window, { question, complete: resolve });
      const cancel = () => resolve(question.cancelId);
      for (const news of ['closed', 'crashed'] as const) window.on(news, cancel);
      if (signal?.aborted) cancel();
      signal?.addEventListener('abort', cancel);
    });
    pending.delete(window);
    await window.destroy();
    return { response };
  };
}

function complete(asked: Partial<Question>): Question {
  const { title = 'Quillfen', message = '', detail = '', defaultId = 0, cancelId = 0 } = asked;
  const buttons = asked.buttons?.length ? asked.buttons : ['Okay'];
  return { title, message, detail, buttons, defaultId, cancelId };
}

function unavailable(): never {
  throw new Error('Dialog unavailable.');
}
