// Who may use a route of the online service. Each route names one of these, and its handler knows of the caller only
// what the guard answers.

import { Refusal } from '../../service/refusal.ts';
import type { Incoming } from '../../service/request.ts';
import type { Guard, Service } from '../../service/subject.ts';
import { type BoardRow, type Role, roleOn } from './board-access.ts';
import { type Account, accountOf } from './sessions.ts';

/** Pages of other sites can't act here, whoever is signed in. The host has been checked before. */
function refuseOtherSites({ message }: Incoming, { origin }: Service): void {
  if (message.method === 'GET') return;
  const { origin: sender, host, 'sec-fetch-site': site = 'none' } = message.headers;
  const isOurs =
    sender === undefined
      ? site === 'none' || site === 'same-origin'
      : sender === origin || (URL.canParse(sender) && new URL(sender).host === host);
  if (!isOurs) throw new Refusal(403, 'Another site has sent this request.');
}

export const anyone: Guard<unknown> = (request, service) => {
  refuseOtherSites(request, service);
  return {};
};

/** Whoever is signed in, by the token that the application sends. Cookies don't count. */
export const member: Guard<{ account: Account; token: string }> = (request, service) => {
  refuseOtherSites(request, service);
  const [, token] = /^Bearer (.+)$/.exec(request.message.headers.authorization ?? '') ?? [];
  const account = token && accountOf(service, token, 'routes');
  if (!token || !account) throw new Refusal(401, 'Sign in through Your boards first.');
  return { account, token };
};

/** The cookie by which the service's pages know a browser, and Home. */
export const sessionCookie = '__Host-pn_session';

export const cookieValue = ({ message }: Pick<Incoming, 'message'>, name: string): string | undefined =>
  new RegExp(`(?:^|; )${name}=([^;]+)`).exec(message.headers.cookie ?? '')?.[1];

export const cookieToken = (request: Pick<Incoming, 'message'>): string | undefined =>
  cookieValue(request, sessionCookie);

/** Whoever looks at a page, signed in or not. */
export const visitor: Guard<{ account: Account | undefined }> = (request, service) => {
  refuseOtherSites(request, service);
  const token = cookieToken(request);
  return { account: token ? accountOf(service, token, 'pages') : undefined };
};

/** Whoever is signed in on a page. Others are led to the signed-out page. */
export const reader: Guard<{ account: Account }> = (request, service) => {
  const { account } = visitor(request, service);
  if (!account) throw new Refusal(401, 'Sign in first.');
  return { account };
};

/** Is the caller signed in where no other program can have got the cookie? On Home, or in a browser over HTTPS. */
export const isSure = (request: Incoming, service: Service): boolean =>
  !!accountOf(service, cookieToken(request) ?? '', 'rights');

/** Whoever says on a page what others may do, or where what they write goes. */
export const decider: Guard<{ account: Account }> = (request, service) => {
  const who = reader(request, service);
  if (!isSure(request, service)) throw new Refusal(403, 'Open this page on Home in Quillfen.');
  return who;
};

/** The owner of the workspace. */
export const workspaceOwner = owningWorkspace(member);
export const workspaceOwnerOnPage = owningWorkspace(decider);

function owningWorkspace(known: Guard<{ account: Account }>): Guard<{ account: Account }> {
  return (request, service) => {
    const who = known(request, service);
    if (who.account.role !== 'owner') throw new Refusal(403, 'Only the owner of the workspace can do this.');
    return who;
  };
}

type OnBoard = { account: Account; board: BoardRow; role: Role };

/** Whoever may open the board; others don't learn that there is one. */
export const viewer: Guard<OnBoard, 'board'> = onBoard(member);
export const viewerOnPage: Guard<OnBoard, 'board'> = onBoard(reader);

function onBoard(known: Guard<{ account: Account }>): Guard<OnBoard, 'board'> {
  return (request, service) => {
    const { account } = known(request, service);
    const found = roleOn(service.store, request.path.board, account.id);
    if (!found) throw new Refusal(404, 'This board is not available to you.');
    return { account, ...found };
  };
}

const viewOnly = 'You can view this board, but not edit it.';

/** Whoever may change the board itself. Members who edit only what is assigned to them may not. */
export const editor = withRole(viewer, ['owner', 'editor'], viewOnly);

/** Everybody on the board but those who only look at it. */
export const assigned = withRole(viewer, ['owner', 'editor', 'assigned'], viewOnly);

const notOwner = 'Only the owner of the board can do this.';
export const boardOwner = withRole(viewer, ['owner'], notOwner);
export const boardOwnerOnPage = withRole(onBoard(decider), ['owner'], notOwner);

function withRole(opening: Guard<OnBoard, 'board'>, roles: readonly Role[], refusal: string): Guard<OnBoard, 'board'> {
  return (request, service) => {
    const who = opening(request, service);
    if (!roles.includes(who.role)) throw new Refusal(403, refusal);
    return who;
  };
}
