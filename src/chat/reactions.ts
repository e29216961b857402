// Reactions to a message: each keeps its place in the row, whatever order the online service names them in.

import { readJson, textsIn } from '../model/reading.ts';
import type { Reaction } from './messages.ts';

/** The reactions in the order in which they first came. `order` is what is remembered of that, and is brought up to date. */
export function stableReactions(reactions: readonly Reaction[], order: string[]): Reaction[] {
  const present = new Set(reactions.map(({ emoji }) => emoji));
  for (let at = order.length - 1; at >= 0; at--) if (!present.has(order[at]!)) order.splice(at, 1);
  for (const emoji of present) if (!order.includes(emoji)) order.push(emoji);
  return reactions
    .map((reaction) => ({ ...reaction, mine: isMine(reaction), count: Number(reaction.count) }))
    .sort((a, b) => order.indexOf(a.emoji) - order.indexOf(b.emoji));
}

/** What the reactions become when this person gives one, or takes it back. */
export function toggleReaction(
  reactions: readonly Reaction[],
  emoji: string,
  person = 'You',
): { remove: boolean; reactions: Reaction[] } {
  const old = reactions.find((reaction) => reaction.emoji === emoji);
  const remove = !!old && isMine(old);
  const others = reactedBy(old).filter((name) => name !== person);
  const changed: Reaction = {
    emoji,
    count: Number(old?.count ?? 0) + (remove ? -1 : 1),
    mine: !remove,
    people: JSON.stringify(remove ? others : [...others, person]),
  };
  const all = old ? reactions.map((reaction) => (reaction === old ? changed : reaction)) : [...reactions, changed];
  return { remove, reactions: all.filter(({ count }) => Number(count) > 0) };
}

/** The names of those who reacted so. */
export const reactedBy = (reaction: Pick<Reaction, 'people'> | undefined): string[] =>
  textsIn(readJson(reaction?.people));

/** Services may write it as a number. */
const isMine = ({ mine }: Reaction): boolean => mine === true || (mine as unknown) === 1;
