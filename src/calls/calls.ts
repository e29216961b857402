// Calls as the online service, the application and its pages know them.

/** A window that takes part in a call. */
export type Seat = {
  /** Chosen by the application for each window. */
  readonly clientId: string;
  readonly userId: string;
  readonly name: string;
};

/** What one seat hears: who is in the call, and what the others' pages tell it so that they can connect to it. */
export type SeatNews =
  | { readonly type: 'seats'; readonly seats: readonly Seat[] }
  /** The call has ended for everybody. */
  | { readonly type: 'over' }
  | { readonly type: 'signal'; readonly number: number; readonly from: string; readonly signal: unknown };

export type DirectCallState = 'ringing' | 'accepted' | 'over';

/** A call between the two of a direct conversation, as one of them sees it. */
export type DirectCall = {
  readonly id: string;
  readonly conversationId: string;
  readonly state: DirectCallState;
  /** He has called, and needn't answer. */
  readonly outgoing: boolean;
  /** The other one. */
  readonly peer: { readonly name: string };
};

/** Everybody sends his picture to everybody else. */
export const mostSeats = 12;

/** Helps two pages to find each other, or passes on what they send; in the browser's own form. */
export type CallServer = { readonly urls: string; readonly username?: string; readonly credential?: string };

const direct = 'direct:';
/** What the service hands out when the members' pages connect to each other. Any other token is of a hosted service. */
export const directToken = (clientId: string): string => direct + clientId;
export const isDirect = (token: string): boolean => token.startsWith(direct);
