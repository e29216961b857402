// Texts that are too long for their place.

const letters = new Intl.Segmenter(undefined, { granularity: 'grapheme' });
/** The text's start: at most so many UTF-16 units, and at its end no half emoji nor a letter without its accents. */
export function startOf(text: string, longest: number): string {
  if (text.length <= longest) return text;
  // No letter is longer than what comes behind here, not even a family of emoji.
  const end = letters.segment(text.slice(0, longest + 40)).containing(longest)!.index;
  return end ? text.slice(0, end) : text.slice(0, longest).replace(/[\ud800-\udbff]$/, '');
}

/** As `startOf`, in bytes of UTF-8, as file systems count them. */
export function startInBytes(text: string, most: number): string {
  const encoder = new TextEncoder();
  let start = startOf(text, most);
  while (encoder.encode(start).length > most) start = startOf(start, start.length - 1);
  return start;
}

/** A file's name, cut before its ending: that says what it is. */
export function shortName(name: string, longest: number): string {
  const [ending = ''] = /\.[^.\s]{1,12}$/.exec(name) ?? [];
  return startOf(name.slice(0, name.length - ending.length), longest - ending.length) + ending;
}
