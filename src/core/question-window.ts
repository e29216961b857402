// Small windows of one question each: the page asks what it is about, and answers once. However a window ends, whoever
// asked goes on.

import type { Host, HostWindow, WindowOptions } from '../platform/host.ts';

type Pending<Question, Answer> = { readonly question: Question; complete(answer: Answer): void };

export type QuestionWindows<Question, Answer> = {
  /** What is open, by its window: nobody else can answer it. */
  readonly pending: ReadonlyMap<HostWindow, Pending<Question, Answer>>;
  /** Never fails: whatever goes wrong counts as `otherwise`. `signal` takes the question back, which does, too. */
  ask(
    options: Omit<WindowOptions, 'frame'>,
    question: Question,
    otherwise: Answer,
    signal?: AbortSignal,
  ): Promise<Answer>;
};

export function questionWindows<Question, Answer>(host: Pick<Host, 'open'>): QuestionWindows<Question, Answer> {
  const pending = new Map<HostWindow, Pending<Question, Answer>>();
  return {
    pending,
    async ask(options, question, otherwise, signal) {
      const window = await host
        .open({ frame: false, resizable: false, inTaskbar: false, ...options })
        .catch(() => undefined);
      if (!window) return otherwise;
      const answer = await new Promise<Answer>((resolve) => {
        pending.set(window, { question, complete: resolve });
        const cancel = () => resolve(otherwise);
        for (const news of ['closed', 'crashed'] as const) window.on(news, cancel);
        if (signal?.aborted) cancel();
        signal?.addEventListener('abort', cancel);
      });
      pending.delete(window);
      await window.destroy();
      return answer;
    },
  };
}
