// All emoji by categories, and what of them a search and a skin tone leave. The list is long: whoever shows it loads this
// module when it is wanted.

import groups from 'unicode-emoji-json/data-by-group.json';
import { customEmoji, customName } from './custom-emoji.ts';

export type Emoji = {
  readonly emoji: string;
  /** Small English words. */
  readonly name: string;
  readonly category: Category;
  /** 0 without one, else from light (1) to dark (5). */
  readonly tone: number;
};

/** In the order of the picker, each with its sign. "Recent" holds emoji of the others. */
export const categories = {
  Recent: '🕘',
  Faces: '😀',
  People: '👋',
  Nature: '🌿',
  Food: '🍔',
  Travel: '✈️',
  Symbols: '💡',
  Flags: '🏁',
  Custom: '✨',
} as const;
export type Category = keyof typeof categories;

const categoryOf: Readonly<Record<string, Category>> = {
  'Smileys & Emotion': 'Faces',
  'People & Body': 'People',
  'Animals & Nature': 'Nature',
  'Food & Drink': 'Food',
  'Travel & Places': 'Travel',
  Flags: 'Flags',
};

export const tones = ['Default', 'Light', 'Medium-light', 'Medium', 'Medium-dark', 'Dark'] as const;

type Listed = { emoji: string; name: string; skin_tone_support_unicode_version?: string };

/** Hands that are held between two people have no tone of their own. */
const tinted = /(?!🤝\u200d)\p{Emoji_Modifier_Base}\ufe0f?/gu;

const inTone = (emoji: string, tone: number): string =>
  emoji.replace(tinted, (part) => String.fromCodePoint(part.codePointAt(0)!, 0x1f3fa + tone));

/** The newest ones that the application's font draws. */
const newest = 15.1;
const isDrawn = (version: string | undefined): boolean => !!version && Number(version) <= newest;

export const allEmoji: readonly Emoji[] = groups.flatMap(({ name: group, emojis }) =>
  emojis
    .filter((each) => isDrawn(each.emoji_version))
    .flatMap(({ emoji, name, skin_tone_support_unicode_version: toned }: Listed) =>
      tones.slice(0, isDrawn(toned) ? undefined : 1).map((_, tone) => ({
        emoji: tone ? inTone(emoji, tone) : emoji,
        name: name.toLowerCase(),
        category: categoryOf[group] ?? 'Symbols',
        tone,
      })),
    ),
);

export const ofWorkspace = ({ name }: { name: string }): Emoji => ({
  emoji: customEmoji(name),
  name,
  category: 'Custom',
  tone: 0,
});

export type Wish = { readonly query: string; readonly tone: number; readonly recent: readonly string[] };
export type Row = Category | readonly Emoji[];
const perRow = 7;

/** The rows of the picker: headings, and what stands below them. */
export function rowsOf(all: readonly Emoji[], { query, tone, recent }: Wish): Row[] {
  const wanted = query.trim().toLowerCase();
  const isFound = ({ emoji, name }: Emoji): boolean => name.includes(wanted) || emoji === wanted;
  const found = new Map<Category, Emoji[]>(Object.keys(categories).map((name) => [name as Category, []]));
  for (const each of all) {
    if (!isFound(each) || (each.tone && each.tone !== tone)) continue;
    found.get(each.category)!.push(each);
    if (recent.includes(each.emoji) && !customName(each.emoji)) found.get('Recent')!.push(each);
  }
  found.get('Recent')!.sort((a, b) => recent.indexOf(a.emoji) - recent.indexOf(b.emoji));
  return [...found].flatMap(([category, emoji]) => {
    const rows: Row[] = [];
    for (let at = 0; at < emoji.length; at += perRow) rows.push(emoji.slice(at, at + perRow));
    return rows.length ? [category, ...rows] : [];
  });
}

/** The recent ones after another was chosen. */
export const mostRecent = (recent: readonly string[], chosen: string): string[] =>
  [chosen, ...recent.filter((emoji) => emoji !== chosen)].slice(0, 40);
