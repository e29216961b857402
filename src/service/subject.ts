// What a subject adds to the service: its tables and the handlers of its routes. Only src/shell/service/subjects.ts names it.
//
//   export const boards: Subject = {
//     name: 'boards',
//     tables: ['CREATE TABLE boards (…)'],
//     handlers: ({ store, now, newId }) => [
//       on(boardRoutes.createBoard, member, async ({ account, body }) => {
//         const name = readName((await body()).name);
//         …
//         return { board: { id } };
//       }),
//     ],
//   };

import type { IncomingMessage } from 'node:http';
import { type Bytes, type Exchange, idHeader, type Method, type Named, type Route } from '../bridge/route.ts';
import type { Fields } from '../model/reading.ts';
import type { Assets } from './assets.ts';
import type { Files } from './files.ts';
import { largeJson } from './large-json.ts';
import { ownTurn } from './own-turn.ts';
import { Refusal } from './refusal.ts';
import { Reply } from './reply.ts';
import { type Incoming, isLong } from './request.ts';
import type { Migrations, Store } from './store.ts';
import type { Streams } from './streams.ts';

/** What every handler may use. */
export type Service = {
  /** Where people and applications reach the service. */
  readonly origin: string;
  readonly store: Store;
  readonly files: Files;
  readonly streams: Streams;
  /** Kept in the data folder: what is signed with it is known to come from this service. */
  readonly key: Buffer;
  /** What the pages are made of. */
  readonly assets: Assets;
  /** Bytes of the files that count as a member's own. */
  held(account: string): number;
  now(): number;
  newId(): string;
};

export type Subject = {
  readonly name: string;
  readonly tables: Migrations;
  readonly handlers: (service: Service) => readonly Handler[];
  /** Uploads that end with this subject, by the kind that the application names. */
  readonly uploads?: (service: Service) => Record<string, UploadKind>;
  /** What nobody needs any more goes: soon after the start, and every hour. */
  readonly tidy?: (service: Service) => unknown;
  /** Keeps a service running that would end because nobody uses it. */
  readonly isNeeded?: (service: Service) => boolean;
};

/** An upload under way; `fields` is everything that was sent when it began. */
export type Upload = { id: string; account: string; target: string; size: number; fields: Fields };

/** What becomes of a finished upload. */
export type UploadKind = {
  /** Where its file lies afterwards: `files.path(folder, upload.id)`. */
  readonly folder: string;
  /** Throws when the caller may not upload this. Asked at the beginning and again within the last transaction. */
  readonly check: (upload: Upload) => void;
  /** Commits what names the file. A file that nothing names any more as of now may be given up. */
  readonly complete: (upload: Upload) => { answer: Record<string, unknown>; givenUp?: string | null };
  /** Bytes of such files that count as the member's own. Those on boards belong to the team. */
  readonly held?: (account: string) => number;
};

/**
 * Who may use a route: answers what the handler learns about the caller, or throws a Refusal. The guards stand in
 * src/cloud/service/guards.ts, and every route names one.
 */
export type Guard<Who, Needed extends string = never> = (
  request: Incoming & { path: Readonly<Record<Needed, string>> },
  service: Service,
) => Who;

export type Handler = {
  readonly method: Method;
  readonly path: string;
  readonly handle: (request: Incoming, service: Service) => Promise<unknown>;
};

/** The names are those of the row; the values come from outside and can be anything. */
type Unread<Body> = { readonly [Field in keyof Body]?: unknown };

type Asked<Path extends string, Traffic extends Exchange> = Omit<Incoming, 'path' | 'query' | 'body' | 'bytes'> & {
  readonly path: Readonly<Record<Named<Path>, string>>;
  readonly query: Readonly<Partial<Record<keyof Traffic['query'], string>>>;
  /** For what this call makes. It is the same when the call comes again, and may be there by then. */
  readonly newId: string;
  /**
   * Of one member, long ones are read one after the other, but for those that are `isApart`: what a model is asked takes
   * minutes. Plain bytes are apart unless the handler says otherwise.
   */
  body(largest?: number, isApart?: boolean): Promise<Unread<Traffic['body']>>;
  bytes(largest?: number, isApart?: boolean): Promise<Buffer>;
};

/** What isn't bytes may have been written already. */
type Answered<Traffic extends Exchange> = Reply | (Traffic['answer'] extends Bytes ? never : Traffic['answer']);

/**
 * Answers that may take much time or memory are `'large'`: of one member they are made one after the other, so that he leaves
 * the others their share of both. All who have no account count as one.
 */
export function on<Path extends string, Traffic extends Exchange, Who, Needed extends Named<Path> = never>(
  route: Route<Path, Traffic>,
  who: Guard<Who, Needed>,
  handler: (request: Asked<Path, Traffic> & Who) => Answered<Traffic> | Promise<Answered<Traffic>>,
  size?: 'large',
): Handler {
  return {
    method: route.method,
    path: route.path,
    handle: async (request, service) => {
      const { message } = request;
      const caller = who(request as never, service);
      const account = Object(caller).account?.id;
      const ends: (() => void)[] = [];
      const takeTurn = async (kind: string): Promise<void> => void ends.push(await ownTurn(kind, message));
      /** A body or a turn may take minutes to come, and its sender may have lost his rights meanwhile. */
      const whileAllowed = async <T>(body?: Promise<T>): Promise<T> => {
        const read = (await body) as T;
        if (size) await takeTurn(`answers to ${account}`);
        if (roleIn(who(request as never, service)) !== roleIn(caller))
          throw new Refusal(503, 'Your access to this board has just changed. Try again.');
        return read;
      };
      const inTurn = async <T>(isApart: boolean, read: () => Promise<T>): Promise<T> => {
        if (account && !isApart && isLong(message)) await takeTurn(`requests of ${account}`);
        return whileAllowed(read());
      };
      const asked = {
        ...{ ...request, ...caller },
        newId: namedIn(message) ?? service.newId(),
        body: (largest?: number, isApart = false) => inTurn(isApart, () => request.body(largest)),
        bytes: (largest?: number, isApart = true) => inTurn(isApart, () => request.bytes(largest)),
      };
      try {
        if (size && route.method === 'GET') await whileAllowed();
        const answer = await handler(asked as unknown as Asked<Path, Traffic> & Who);
        return size && !(answer instanceof Reply) ? await largeJson(answer, message) : answer;
      } finally {
        for (const end of ends) end();
      }
    },
  };
}

const namedIn = ({ headers }: IncomingMessage): string | undefined =>
  /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/.exec(String(headers[idHeader]))?.[0];

const roleIn = (caller: unknown): unknown => Object(caller).role;
