// Rows of cells as tab- or comma-separated text: the clipboard's form and that of CSV files.

export function encodeDelimited(rows: readonly (readonly unknown[])[], separator = '\t'): string {
  const encode = (value: unknown) => {
    const text = String(value ?? '');
    return /["\r\n]/.test(text) || text.includes(separator) ? `"${text.replaceAll('"', '""')}"` : text;
  };
  return rows.map((row) => row.map(encode).join(separator)).join('\n');
}

/** A quote opens a quoted cell only at its start; within an unquoted one it is an ordinary character. */
export function parseDelimited(text: string, separator = '\t'): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let quoted = false;
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!;
    if (quoted) {
      if (character !== '"') cell += character;
      else if (text[at + 1] === '"') cell += text[++at];
      else quoted = false;
    } else if (character === '"' && cell === '') quoted = true;
    else if (character === separator || character === '\n' || character === '\r') {
      row.push(cell);
      cell = '';
      if (character === separator) continue;
      if (character === '\r' && text[at + 1] === '\n') at++;
      rows.push(row);
      row = [];
    } else cell += character;
  }
  if (quoted) throw new Error('Unclosed quoted cell.');
  // A final line break ends the last row; it begins no other.
  if (cell !== '' || row.length > 0) rows.push([...row, cell]);
  return rows;
}
