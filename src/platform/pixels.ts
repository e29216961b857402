/** Screens give four bytes for a pixel: blue, green, red and one without meaning. This answers red, green and blue. */
export function coloursOf(data: Buffer): Buffer {
  const colours = Buffer.allocUnsafe((data.length / 4) * 3);
  for (let from = 0, to = 0; to < colours.length; from += 4, to += 3) {
    colours[to] = data[from + 2]!;
    colours[to + 1] = data[from + 1]!;
    colours[to + 2] = data[from]!;
  }
  return colours;
}
