// Has the user choose among files that aren't brought without a word, in a small window over the board.

import { windowBackground } from '../../../chrome/core/app-theme.ts';
import { answerWindow } from '../../../core/answers.ts';
import { questionWindows } from '../../../core/question-window.ts';
import type { FileReview } from '../../../imports/file-policy.ts';
import { isList } from '../../../model/reading.ts';
import type { Host, HostWindow } from '../../../platform/host.ts';
import { fileReviewBridge } from '../../file-review-bridge.ts';

/** Answers the places of the chosen files in the list. A window that ends without an answer has chosen none. */
export type ReviewFiles = (parent: HostWindow, files: readonly FileReview[]) => Promise<readonly number[]>;

export function fileReviews(host: Pick<Host, 'open'>): ReviewFiles {
  const reviews = questionWindows<readonly FileReview[], readonly number[]>(host);

  answerWindow(fileReviewBridge.config, (window) =>
    (reviews.pending.get(window)?.question ?? []).map(({ name, source, size, reason }, at) => ({
      ...{ id: String(at), name, source, size, reason },
    })),
  );
  answerWindow(fileReviewBridge.answer, (window, ids) => {
    const review = reviews.pending.get(window);
    if (review && isList(ids)) review.complete([...review.question.keys()].filter((at) => ids.includes(String(at))));
  });

  return (parent, files) =>
    reviews.ask(
      {
        page: 'file-review',
        title: 'Review project files',
        size: { w: 700, h: 560 },
        background: windowBackground(),
        parent,
        bridge: { name: 'fileReview', members: fileReviewBridge },
      },
      files,
      [],
    );
}
