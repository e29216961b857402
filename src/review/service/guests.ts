// What a review link opens to whoever has it: its files, what guests may see of its threads, and a place to write. A guest
// reaches nothing else from there.

import { anyone } from '../../cloud/service/guards.ts';
import { isList, isText, isWithin } from '../../model/reading.ts';
import { Pace } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { file, Reply } from '../../service/reply.ts';
import { senderOf } from '../../service/request.ts';
import { type Handler, on, type Service } from '../../service/subject.ts';
import { authorOf, wordsOf } from '../links/threads.ts';
import { guestRoutes } from '../routes.ts';
import { guest } from './guards.ts';
import { endedPage, reviewPage } from './guest-page.ts';
import { isOpen, linkedReview, type ReviewFile, type ReviewRow, sourcesOf } from './stored-reviews.ts';
import {
  addReply,
  addThread,
  newsForGuests,
  requireRoom,
  requireRoomToDraw,
  reword,
  roomToSay,
  threadIn,
} from './threads.ts';

/** A hundred strokes with all their points fit well. */
const longestWords = 1024 * 1024;
/** In a guest's browser, files may outlive the last day of their link by an hour. */
const cached = { 'Cache-Control': 'private, max-age=3600' };

/**
 * Admits anyone to the page and leaves the check of the link to `guest` on the other routes. The
 * one `Pace` made here is shared by everything said through these handlers.
 */
export function guestHandlers(service: Service): Handler[] {
  const { store, files, now } = service;
  const pace = new Pace();

  // A position that is no number counts as 0 and finds the first file; one like -1 or past the end
  // finds no row and ends in 404.
  function fileOf({ id }: ReviewRow, position: string): ReviewFile {
    const found = store.get<ReviewFile>(
      'SELECT * FROM review_files WHERE review = ? AND position = ?',
      ...[id, Number(position) || 0],
    );
    if (!found) throw new Refusal(404, 'This file is not part of the review.');
    return found;
  }

  return [
    on(guestRoutes.page, anyone, ({ path }): Reply => {
      // Looked up here because `anyone` hands over no review. An ended one is still found, so its
      // guests get the ended page and not a 404.
      const review = linkedReview(store, path.link);
      if (!review) throw new Refusal(404, 'There is no review at this address.');
      return isOpen(review, now()) ? reviewPage(service, review, path.link) : endedPage(service, review);
    }),

    on(guestRoutes.medium, guest, ({ review, path, message }) => {
      // Notes have no file, and media dropped after the end leave null here.
      const { file: id, mime } = fileOf(review, path.file);
      if (!id) throw new Refusal(404, 'This file is missing in the online service.');
      return file(files.path('reviews', id), mime, { message }, cached);
    }),

    on(guestRoutes.still, guest, ({ review, path }) => {
      // Splits a data address such as "data:image/png;base64,…" into type and content. A null
      // still becomes an empty text, which doesn't match and leaves both undefined.
      const [, type, content] = /^data:([\w/]+);base64,(.+)$/.exec(fileOf(review, path.file).still ?? '') ?? [];
      if (!type || !content) throw new Refusal(404, 'There is no small picture of this file.');
      return new Reply(200, { 'Content-Type': type, ...cached }, Buffer.from(content, 'base64'));
    }),

    on(
      guestRoutes.news,
      guest,
      ({ review, query }) => newsForGuests(store, review.id, sourcesOf(store, review.id), Number(query.since) || 0),
      'large',
    ),

    on(guestRoutes.say, guest, async ({ review, body, message }) => {
      const words = (await body(longestWords)) as { [field: string]: unknown };
      const { id, author, text, thread, file: position, time, end } = words;
      const hasDrawn = isList(words['strokes']) && words['strokes'].length > 0;
      if (!isText(id, 100) || !/^[\w-]+$/.test(id)) throw new Refusal(400, 'This comment can’t be read.');
      // Has to come before the fallback to 'Drawing' below, or an empty comment without strokes
      // would pass.
      if (!wordsOf(text).trim() && !hasDrawn) throw new Refusal(400, 'Write a comment first.');
      const said = {
        author: authorOf(author) || 'Guest',
        text: wordsOf(text).trim() || 'Drawing',
        ...{ time, end, strokes: words['strokes'], styles: words['styles'] },
      };
      const from = { origin: 'guest', guestId: id } as const;
      pace.take(`${review.id} ${senderOf(message, service)}`, now());
      // An id that was sent before changes its comment instead of adding a second one, so a guest
      // may repeat a request whose answer was lost.
      if (reword(service, review.id, id, said)) return {};
      // Nothing in here waits, so no other request can take the room between the checks and the
      // adding.
      store.write(() => {
        roomToSay(store, review.id)(JSON.stringify(said).length);
        if (thread !== undefined) {
          // Missing, deleted and unshared threads get the same answer, so a guest can't tell a
          // hidden one from none.
          const found = threadIn(store, review.id, thread);
          if (!found || found.deleted || !found.shared) throw new Refusal(404, 'This comment is not there any more.');
          addReply(service, review.id, found.id, said, from);
          return;
        }
        // Works as an index because positions count from 0 without gaps. For 0.5 or 9 in a review
        // of two files the list has no entry, which gives 400.
        const source = isWithin(position, 0, Infinity) && sourcesOf(store, review.id)[position];
        if (!source) throw new Refusal(400, 'This file is not part of the review.');
        requireRoom(store, review.id, source);
        if (hasDrawn) requireRoomToDraw(store, review.id);
        addThread(service, review.id, source, said, from);
      });
      return {};
    }),
  ];
}
