// The people of a board, for those who are on it: who may open it, and who is there at this moment.

import { profileOf } from '../../cloud/service/accounts.ts';
import { viewer } from '../../cloud/service/guards.ts';
import { everybodyOn } from '../../cloud/service/members.ts';
import { clamp } from '../../model/clamp.ts';
import { isList, isText } from '../../model/reading.ts';
import type { Point } from '../../model/scene.ts';
import { within } from '../../model/within.ts';
import { Pace, telling } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { boardPlace } from '../../service/streams.ts';
import { on, type Subject } from '../../service/subject.ts';
import { absence, fitting, longestSelection, type Presence, type Report } from '../presence.ts';
import { peopleRoutes } from '../routes.ts';

/** Of a presence line. */
const longestLine = 60_000;
/** Of one member on a board. */
const mostPages = 10;

export const people: Subject = {
  name: 'people',
  tables: [],
  handlers({ store, streams, now }) {
    const pace = new Pace(telling);
    /** By board, then by page. */
    const present = new Map<string, Map<string, Presence>>();
    return [
      on(peopleRoutes.members, viewer, ({ account, board }) => ({
        me: account.id,
        members: everybodyOn(store, board).map(({ id }) => profileOf(store, id)),
      })),
      on(peopleRoutes.presence, viewer, async ({ account, board, body }) => {
        pace.take(account.id, now());
        const report = readReport(await body());
        const pages = present.get(board.id) ?? new Map<string, Presence>();
        present.set(board.id, pages);
        const at = now();
        for (const [id, page] of pages) if (at - page.at >= absence) pages.delete(id);
        // Everybody on the board learns the ids of its pages; none can speak for the page of somebody else.
        const page = `${account.id} ${report.sessionId}`;
        const own = [...pages].flatMap(([id, { userId }]) => (userId === account.id && id !== page ? id : []));
        for (const id of own.slice(0, -(mostPages - 1))) pages.delete(id);
        pages.set(page, { userId: account.id, name: account.name, at, ...report });
        const people = fitting([...pages.values()], longestLine);
        streams.tell(boardPlace(board.id), { type: 'presence', people });
        return { people };
      }),
    ];
  },
};

function readReport({ sessionId, cursor, view, selection }: { [Field in keyof Report]?: unknown }): Report {
  const point = (value: unknown): value is { x: number; y: number } =>
    typeof value === 'object' && value !== null && ['x', 'y'].every((name) => Number.isFinite((value as never)[name]));
  const isValid =
    isText(sessionId, 100) &&
    (cursor === null || cursor === undefined || point(cursor)) &&
    point(view) &&
    Number.isFinite((view as { z?: unknown }).z) &&
    isList(selection) &&
    selection.every((id) => isText(id, 100));
  if (!isValid) throw new Refusal(400, 'Invalid presence.');
  // Others go where somebody looks: from beyond the end of all numbers they would never come back.
  const onBoard = ({ x, y }: Point): Point => ({ x: within.position(x), y: within.position(y) });
  return {
    sessionId,
    cursor: cursor ? onBoard(cursor as Point) : null,
    view: { ...onBoard(view as Point), z: clamp((view as Report['view']).z, 0.01, 100) },
    selection: (selection as string[]).slice(0, longestSelection),
  };
}
