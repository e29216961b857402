// The actions that have a key chord, and what a chord is: "Ctrl", "Alt", "Shift" and one key name, joined by
// "+" in that order. "Ctrl" stands for Cmd too, and "Plus" for the key whose sign would read as a separator.

/** In the order that decides between two actions with the same chord: id, label, category, default chord. */
const table = [
  ['new', 'New board', 'Board', 'Ctrl+N'],
  ['open', 'Open…', 'Board', 'Ctrl+O'],
  ['import', 'Import references', 'Board', 'Ctrl+I'],
  ['paste', 'Paste', 'Board', 'Ctrl+V'],
  ['add-note', 'Add a note', 'Board', 'N'],
  ['save', 'Save', 'Board', 'Ctrl+S'],
  ['save-as', 'Save a copy', 'Board', 'Ctrl+Shift+S'],
  ['snip', 'Snip', 'Board', 'Ctrl+Shift+X'],
  ['group', 'Group', 'Selection', 'Ctrl+G'],
  ['ungroup', 'Ungroup', 'Selection', 'Ctrl+Shift+G'],
  ['fit', 'Fit board', 'Navigation', 'F'],
  ['pin', 'Keep on top', 'Navigation', 'P'],
  ['undo', 'Undo', 'History', 'Ctrl+Z'],
  ['redo', 'Redo', 'History', 'Ctrl+Shift+Z'],
  ['focus', 'Show / hide controls', 'Navigation', 'Tab'],
  ['lock', 'Lock', 'Selection', 'L'],
  ['duplicate', 'Duplicate', 'Selection', 'Ctrl+D'],
  ['delete', 'Delete', 'Selection', 'Delete'],
  ['zoom-in', 'Zoom in', 'Navigation', 'Plus'],
  ['zoom-out', 'Zoom out', 'Navigation', '-'],
  ['toggle-board', 'Board within Organize', 'Navigation', 'Ctrl+Shift+B'],
  ['toggle-sidebar', 'Organize sidebar', 'Navigation', 'Ctrl+Shift+L'],
  ['toggle-chat', 'Human chat', 'Navigation', 'Ctrl+Shift+H'],
  ['toggle-kestle', 'Kestle', 'Navigation', 'Ctrl+Shift+M'],
  ['select', 'Select', 'Tools', 'V'],
  ['brush', 'Brush', 'Tools', 'B'],
  ['arrow', 'Arrow', 'Tools', 'A'],
  ['box', 'Shape', 'Tools', 'R'],
  ['text', 'Text', 'Tools', 'T'],
  ['eraser', 'Eraser', 'Tools', 'E'],
] as const;

export type ActionId = (typeof table)[number][0];
type Category = (typeof table)[number][2];
export type Chords = Record<ActionId, string>;

/** What a chord is made of, as every key event has it. */
export type KeyPress = {
  readonly key: string;
  /** The place of the key, as on an American keyboard. */
  readonly code?: string;
  /** The key as the system knows it: a letter that it types, or would type in Latin script. */
  readonly keyCode?: number;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly altKey: boolean;
  readonly shiftKey: boolean;
  getModifierState?(name: string): boolean;
};

export const categories: readonly Category[] = ['Board', 'Selection', 'History', 'Navigation', 'Tools'];
export const actions = table.map(([id, label, category]) => ({ id, label, category }));
export const defaults = Object.freeze(Object.fromEntries(table.map(([id, , , chord]) => [id, chord]))) as Chords;
export const isAction = (id: string): id is ActionId => Object.hasOwn(defaults, id);

/** Keys that type a letter in other scripts, and a sign in Latin ones. */
const signs: Readonly<Record<string, string>> = {
  BracketLeft: '[',
  BracketRight: ']',
  Semicolon: ';',
  Quote: "'",
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backquote: '`',
  Minus: '-',
  Equal: '=',
};

/** What the key types, or would on a Latin keyboard: nobody who writes Greek or Hebrew changes over for a shortcut. */
export function latinKey(press: Omit<KeyPress, 'metaKey' | 'altKey'>): string {
  const { key, code = '', keyCode = 0 } = press;
  // German keyboards have "€" on E, and mean no E by it.
  if (press.getModifierState?.('AltGraph')) return key;
  const name = String.fromCharCode(keyCode);
  // Also where the letter's key types a sign, as Z does with Shift on Arabic keyboards.
  if (/[A-Z]/.test(name)) return name.toLowerCase();
  // French keyboards have digits only with Shift. "Ctrl+0" is on the same key there, without it.
  if (press.ctrlKey && !press.shiftKey && /\d/.test(name)) return name;
  const isLatin = key < '\u0250';
  return isLatin ? key : (signs[code] ?? /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase() ?? key);
}

export function chord(press: KeyPress): string {
  const { ctrlKey, metaKey, altKey, shiftKey } = press;
  const key = latinKey(press);
  const plus = key === '+' || key === '=';
  const name = plus ? 'Plus' : key === ' ' ? 'Space' : key.length === 1 ? key.toUpperCase() : key;
  // On many keyboards the plus sign needs Shift, and the same key without it is to do the same.
  const held = [(ctrlKey || metaKey) && 'Ctrl', altKey && 'Alt', shiftKey && !plus && 'Shift'];
  return [...held.filter(Boolean), name].join('+');
}

const reserved = /^(Ctrl\+)?(Alt\+)?(Shift\+)?(Tab|Escape|F4|F11|F12)$/;
const reservedUnlessDefault = 'Ctrl+Q Ctrl+W Ctrl+R Ctrl+L Ctrl+C Ctrl+X Ctrl+V Ctrl+A Ctrl+Alt+Delete'.split(' ');

/** May the system or text editing need this chord? */
export const isReserved = (id: ActionId, chord: string): boolean =>
  reserved.test(chord) || (reservedUnlessDefault.includes(chord) && defaults[id] !== chord);
