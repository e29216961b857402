// Where a text names members: an at sign and the name, in any case.

type Named = { readonly id: string; readonly name: string };
type FoundMention = { readonly at: number; readonly length: number; readonly id: string };

/** In one text: each becomes an element of its own. */
const mostMentions = 500;

const isWord = (sign = ''): boolean => /\w/.test(sign);

/** Answers the way to look through texts. Of members who share a name, nobody knows who is meant. */
export function mentionFinder(members: readonly Named[]): (text: string) => FoundMention[] {
  const names = members.map(({ name }) => name.toLowerCase());
  const candidates = members
    .map(({ id }, at) => ({ id, name: names[at]! }))
    .filter(({ id, name }) => id && name && names.indexOf(name) === names.lastIndexOf(name))
    // "Ann Lee" is no Ann.
    .sort((a, b) => b.name.length - a.name.length);

  return (text) => {
    const found: FoundMention[] = [];
    for (let at = text.indexOf('@'); at >= 0 && found.length < mostMentions; at = text.indexOf('@', at + 1)) {
      if (isWord(text[at - 1]) || text[at - 1] === '@') continue;
      const who = candidates.find(({ name }) => {
        const end = at + 1 + name.length;
        return text.slice(at + 1, end).toLowerCase() === name && !isWord(text[end]);
      });
      if (!who) continue;
      found.push({ at, length: who.name.length + 1, id: who.id });
      at += who.name.length;
    }
    return found;
  };
}
