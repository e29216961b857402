// What conversations, days and files are called wherever the chat shows them.

type Person = {
  readonly id: string;
  readonly name?: string;
  readonly displayName?: string;
  readonly display_name?: string;
};
/** A board has no `kind`. */
type Named = { readonly id: string; readonly name?: string; readonly kind?: 'direct' | 'group' | undefined };
/**
 * Only groups have their members looked at, and they may be missing.
 */
type Group = Named & { readonly members?: readonly Person[] };

/**
 * A group's own name goes first, then the names of its other members, then a fixed text. The
 * member `me` is found by id; with null or undefined nobody is left out.
 */
export function conversationName(conversation: Group, me: string | null | undefined): string {
  const { kind, name = '', members = [] } = conversation;
  if (kind !== 'group') return name || 'Board';
  // Each fallback also applies to an empty name, and members without any name drop out before the
  // join.
  const others = members
    .filter(({ id }) => id !== me)
    .map((member) => member.name || member.displayName || member.display_name)
    .filter(Boolean);
  // Trimmed, so a name of blanks counts as none. An empty list joins to an empty text, which leads
  // on to the last choice.
  return name.trim() || others.join(', ') || 'Group message';
}

/** What it is, above its name. */
export const kindOf = (kind: 'direct' | 'group' | undefined): string =>
  kind === 'direct' ? 'Direct message' : kind === 'group' ? 'Group message' : 'Board chat';

/**
 * Groups are under "direct" too: unreadFor sorts by whether there is a `kind`, not by which.
 */
export type Tab = 'direct' | 'board';

export const navigationTabs = (): { id: Tab; label: string }[] => [
  { id: 'direct', label: 'DMs' },
  { id: 'board', label: 'Board' },
];

/** How much is unread, apart from the conversation that is shown. */
export function unreadFor(
  conversations: readonly (Named & { readonly unread?: unknown })[],
  tab: Tab,
  current: string | undefined,
): number {
  // A missing or unreadable count becomes 0 and a negative one is raised to 0, so one bad entry
  // can't spoil or lower the sum.
  return conversations
    .filter(({ id, kind }) => id !== current && !!kind === (tab === 'direct'))
    .reduce((sum, { unread }) => sum + Math.max(0, Number(unread) || 0), 0);
}

/** Made once: making one takes longer than hundreds of messages need with it. */
const fullDay = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric', year: 'numeric' });

export function chatDayLabel(value: number | string, now: number): string {
  const date = new Date(value);
  // Has to come before the formatting below, which throws for an invalid date.
  if (Number.isNaN(date.getTime())) return 'Date unavailable';
  // Steps back by calendar days instead of 24 hours, so days on which the clocks change come out
  // right. From 1 March, one back rolls over into the last day of February.
  const days = (back: number): string => {
    const day = new Date(now);
    day.setDate(day.getDate() - back);
    return day.toDateString();
  };
  if (date.toDateString() === days(0)) return 'Today';
  if (date.toDateString() === days(1)) return 'Yesterday';
  // Later days than today end up here as well, with their full date.
  return fullDay.format(date);
}

/**
 * Units are powers of 1024. Kilobytes are rounded to whole ones, larger units keep one decimal:
 * 5,000,000 bytes give "4.8 MB".
 */
export function fileSize(bytes: number): string {
  const [kilo, mega, giga] = [1024, 1024 ** 2, 1024 ** 3];
  if (bytes < kilo) return `${bytes} B`;
  if (bytes < mega) return `${(bytes / kilo).toFixed(0)} KB`;
  if (bytes < giga) return `${(bytes / mega).toFixed(1)} MB`;
  return `${(bytes / giga).toFixed(1)} GB`;
}

/**
 * Goes by the ending alone, in either case; the content isn't looked at.
 */
export const isPictureName = (name: string): boolean => /\.(png|jpe?g|webp|gif|avif|bmp)$/i.test(name);
export const isVideoName = (name: string): boolean => /\.(mp4|webm|mov|m4v)$/i.test(name);
