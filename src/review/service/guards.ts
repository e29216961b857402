// Who may use the routes of review links; see src/cloud/service/guards.ts.

import { anyone, member } from '../../cloud/service/guards.ts';
import type { Account } from '../../cloud/service/sessions.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Guard } from '../../service/subject.ts';
import { isOpen, linkedReview, ownReview, type ReviewRow } from './stored-reviews.ts';

/** Whoever has published the review; others don't learn that there is one. */
export const reviewer: Guard<{ account: Account; review: ReviewRow }, 'review'> = (request, service) => {
  const { account } = member(request, service);
  const review = ownReview(service.store, request.path.review, account.id);
  if (!review) throw new Refusal(404, 'This review is not available to you.');
  return { account, review };
};

/** Whoever has the link of a review, as long as it is open. */
export const guest: Guard<{ review: ReviewRow }, 'link'> = (request, service) => {
  anyone(request, service);
  const review = linkedReview(service.store, request.path.link);
  if (!review) throw new Refusal(404, 'There is no review at this address.');
  if (!isOpen(review, service.now())) throw new Refusal(410, 'This review has ended.');
  return { review };
};
