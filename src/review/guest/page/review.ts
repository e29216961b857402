// The review as its guest knows it: which file shows, what has been said, and the way to say something.

import { announcement } from '../../../page/announcement.ts';
import { byId } from '../../../page/elements.ts';
import type { GuestFile, GuestNews, GuestReview, GuestThread, GuestWords } from '../../links/guests.ts';

export const review = JSON.parse(byId('review').textContent) as GuestReview;
/** What has been said and drawn, oldest first. */
export const threads = new Map(review.threads.map((thread) => [thread.id, thread]));
/** The place of the file that shows. */
export let shown = 0;
/** The comment that was chosen last. */
export let chosen: string | undefined;

export const fileShown = announcement();
export const threadsChanged = announcement();

export const file = (): GuestFile => review.files[shown]!;
export const threadsOn = (at: number): GuestThread[] => [...threads.values()].filter((thread) => thread.file === at);
/** Drawings of the board show on the file, and aren't talked about. */
export const commentsOn = (at: number): GuestThread[] => threadsOn(at).filter(({ isDrawing }) => !isDrawing);

export const nameFirst = 'Say who you are, so that they know whom to answer.';

const base = location.pathname.replace(/\/$/, '');
export const mediumOf = (at: number): string => `${base}/media/${at}`;
export const stillOf = (at: number): string => `${base}/stills/${at}`;

export function show(at: number): void {
  shown = at;
  chosen = undefined;
  fileShown.tell();
}

export function choose(id: string | undefined): void {
  chosen = id;
  threadsChanged.tell();
}

let { version } = review;

/** Comments that the link has no more. One that is being answered stays until then: the words would go with it. */
const leaving = new Set<string>();

const isAnswered = (id: string): boolean =>
  [...document.querySelectorAll('textarea')].some(({ dataset, value }) => dataset['thread'] === id && value.trim());

function hear({ version: newest, threads: news, gone }: GuestNews): void {
  version = newest;
  for (const id of gone) leaving.add(id);
  for (const thread of news) {
    threads.set(thread.id, thread);
    leaving.delete(thread.id);
  }
  const left = [...leaving].filter((id) => !isAnswered(id));
  for (const id of left) {
    threads.delete(id);
    leaving.delete(id);
  }
  if (news.length || left.length) threadsChanged.tell();
}

const isWriting = (): boolean => [...document.querySelectorAll('textarea')].some(({ value }) => value.trim());

async function ask(path: string, request?: RequestInit): Promise<unknown> {
  const answer = await fetch(base + path, request).catch((cause) => {
    throw new Error('Not sent, the connection is gone. Your comment is still here.', { cause });
  });
  // The page says so, and what else there is to know. Who is writing can still copy his words.
  if (answer.status === 410 && !isWriting()) location.reload();
  const said = await answer.json().catch(() => ({}));
  if (!answer.ok) throw new Error(said.error ?? 'Not sent, something went wrong. Your comment is still here.');
  return said;
}

const refresh = async (): Promise<void> => hear((await ask(`/threads?since=${version}`)) as GuestNews);

/** Fails with a sentence for the guest. The same words count once, however often they are sent. */
export async function say(words: GuestWords): Promise<void> {
  await ask('/threads', { method: 'POST', body: JSON.stringify(words) });
  await refresh().catch(() => {});
}

/** In milliseconds. */
const pause = 10_000;

/** Others write as well. */
export function listen(): void {
  let timer = 0;
  const look = async (): Promise<void> => {
    clearTimeout(timer);
    if (document.hidden) return;
    await refresh().catch(() => {});
    clearTimeout(timer);
    timer = window.setTimeout(look, pause);
  };
  timer = window.setTimeout(look, pause);
  document.addEventListener('visibilitychange', look);
}
