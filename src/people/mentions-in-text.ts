// Where a text names members: an at sign and the name, in any case.

type Named = { readonly id: string; readonly name: string };
type FoundMention = { readonly at: number; readonly length: number; readonly id: string };

/** In one text: each becomes an element of its own. */
const mostMentions = 500;

/** A letter or digit beside a name makes it another word, but for letters of scripts that put no blanks between words. */
const noBlanks = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Thai}\p{scx=Lao}\p{scx=Khmer}\p{scx=Myanmar}]/u;
const letter = `(?!${noBlanks.source})[\\p{L}\\p{M}\\p{N}_]`;
const beginsWord = new RegExp(`^${letter}`, 'u');
const endsWord = new RegExp(`(?:${letter}|@)$`, 'u');

/** Answers the way to look through texts, for each name all who have it. */
export function nameFinder(
  members: readonly Named[],
): (text: string) => { readonly at: number; readonly length: number; readonly ids: readonly string[] }[] {
  const byName = new Map<string, string[]>();
  for (const { id, name } of members) {
    const key = name.toLowerCase();
    if (id && name) byName.set(key, [...(byName.get(key) ?? []), id]);
  }
  // "Ann Lee" is no Ann.
  const names = [...byName.keys()].sort((a, b) => b.length - a.length);

  return (text) => {
    const found = [];
    for (let at = text.indexOf('@'); at >= 0 && found.length < mostMentions; at = text.indexOf('@', at + 1)) {
      if (endsWord.test(text.slice(Math.max(0, at - 2), at))) continue;
      const name = names.find((each) => {
        const end = at + 1 + each.length;
        return text.slice(at + 1, end).toLowerCase() === each && !beginsWord.test(text.slice(end, end + 2));
      });
      if (!name) continue;
      found.push({ at, length: name.length + 1, ids: byName.get(name)! });
      at += name.length;
    }
    return found;
  };
}

/** The same for those who can be shown: of members who share a name, nobody knows who is meant. */
export function mentionFinder(members: readonly Named[]): (text: string) => FoundMention[] {
  const find = nameFinder(members);
  return (text) => find(text).flatMap(({ ids, ...place }) => (ids.length === 1 ? { ...place, id: ids[0]! } : []));
}
