// Short questions of the core, in a window that looks like the application. The box has a page and a process of its
// own, so it answers even while the board is busy.

import { answerWindow } from '../../core/answers.ts';
import { questionWindows } from '../../core/question-window.ts';
import type { Host, HostWindow } from '../../platform/host.ts';
import { dialogBridge, type Question } from '../message-box-bridge.ts';
import { windowBackground } from './app-theme.ts';

/** `signal` takes the question back, which counts as a cancel. */
export type ShowDialog = (
  parent: HostWindow | undefined,
  question: Partial<Question>,
  signal?: AbortSignal,
) => Promise<{ response: number }>;

/** Answers the function that asks. It never fails: whatever goes wrong counts as a cancel. */
export function messageBoxes(host: Pick<Host, 'open'>): ShowDialog {
  const boxes = questionWindows<Question, number>(host);

  answerWindow(dialogBridge.config, (window) => boxes.pending.get(window)?.question ?? unavailable());
  answerWindow(dialogBridge.answer, (window, button) => {
    const box = boxes.pending.get(window);
    if (box && Number.isInteger(button) && button >= 0 && button < box.question.buttons.length) box.complete(button);
  });

  return async (parent, asked, signal) => {
    const question = complete(asked);
    const options = {
      page: 'dialog',
      title: question.title,
      size: { w: 540, h: 320 },
      background: windowBackground(),
      isUnasked: question.isUnasked,
      ...(parent && { parent }),
      bridge: { name: 'canvasDialog', members: dialogBridge },
    };
    return { response: await boxes.ask(options, question, question.cancelId, signal) };
  };
}

function complete(asked: Partial<Question>): Question {
  const { title = 'Quillfen', message = '', detail = '', defaultId = 0, cancelId = 0, isUnasked = false } = asked;
  const buttons = asked.buttons?.length ? asked.buttons : ['Okay'];
  return { title, message, detail, buttons, defaultId, cancelId, isUnasked };
}

function unavailable(): never {
  throw new Error('Dialog unavailable.');
}
