/*
 * Checks how presses become chords and how the user's own chords are stored, looked up, handed
 * over and reset. The chord and reservation tests call the shortcut table directly. The others
 * load the shortcuts module afresh through `start`, because it reads storage once, while loading.
 * A Map stands in for localStorage, so a test can also look at what was written and start again
 * from it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { chord, defaults, isReserved } from '../shortcut-table.ts';

// 'Ctrl+s' is that key pressed with Ctrl held.
function press(text: string) {
  // Splits at a plus only if something follows it: 'Shift++' gives 'Shift' and '+', and a lone '+'
  // stays whole.
  const keys = text.split(/\+(?=.)/);
  return {
    key: keys.at(-1)!,
    ctrlKey: keys.includes('Ctrl'),
    metaKey: keys.includes('Meta'),
    altKey: keys.includes('Alt'),
    shiftKey: keys.includes('Shift'),
  };
}

const storage = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => storage.get(key) ?? null,
  setItem: (key: string, value: string) => storage.set(key, value),
  removeItem: (key: string) => storage.delete(key),
});
// Changing a chord redraws the buttons that show it; here there are none.
vi.stubGlobal('document', { querySelectorAll: () => [] });

/** The module as it starts with what is stored. */
async function start(stored?: string) {
  storage.clear();
  if (stored !== undefined) storage.set('keyboard-shortcuts', stored);
  // Without this the import would answer the cached module, with the chords that an earlier test
  // left in it.
  vi.resetModules();
  return import('./shortcuts.ts');
}
beforeEach(() => storage.clear());

test.each([
  ['n', 'N'],
  ['Ctrl+s', 'Ctrl+S'],
  ['Meta+s', 'Ctrl+S'],
  ['Ctrl+Alt+Shift+Delete', 'Ctrl+Alt+Shift+Delete'],
  ['=', 'Plus'],
  ['Shift++', 'Plus'],
  ['Ctrl+=', 'Ctrl+Plus'],
  ['-', '-'],
])('pressing %s is the chord %s', (keys, expected) => {
  expect(chord(press(keys))).toBe(expected);
});

// A Cyrillic, Arabic or Thai key counts as the Latin one in its place, while 'ö' and a 'y' typed
// by KeyZ keep their own letter.
test.each([
  ['я', 'KeyZ', 90, 'Z'],
  ['لا', 'KeyB', 66, 'B'],
  ['х', 'BracketLeft', 219, '['],
  ['ข', 'Minus', 189, '-'],
  ['ö', 'Semicolon', 192, 'Ö'],
  ['y', 'KeyZ', 89, 'Y'],
  ['Ctrl+Shift+~', 'KeyZ', 90, 'Ctrl+Shift+Z'],
  ['Ctrl+à', 'Digit0', 48, 'Ctrl+0'],
  ['-', 'Digit6', 54, '-'],
  ['AltGraph+€', 'KeyE', 69, '€'],
  ['AltGraph+[', 'Digit8', 56, '['],
])('where %s is typed by %s (%i), the chord is %s', (keys, code, keyCode, expected) => {
  // `press` has no flag for AltGraph, so it is told only here.
  const getModifierState = (name: string) => keys.includes(name);
  expect(chord({ ...press(keys), code, keyCode, getModifierState })).toBe(expected);
});

test('what the system and text editing need stays theirs', () => {
  // Lists the chords that are not reserved, so a failure names them.
  expect(['Tab', 'Ctrl+Shift+Tab', 'F11', 'Ctrl+V', 'Ctrl+W'].filter((keys) => !isReserved('focus', keys))).toEqual([]);
  expect(isReserved('paste', 'Ctrl+V')).toBe(false);
});

test('a moved action answers to its new chord alone', async () => {
  const { setShortcut, mappedShortcut, defaultChord, shortcutAction } = await start();
  expect(setShortcut('zoom-in', 'G')).toBeUndefined();
  expect(mappedShortcut(press('g'))).toEqual({ id: 'zoom-in', key: '+', ctrl: false, shift: false });
  expect(mappedShortcut(press('Ctrl+Shift+z'))).toEqual({ id: 'redo', key: 'z', ctrl: true, shift: true });
  expect(shortcutAction(press('+'))).toBeUndefined();
  // The old chord runs nothing now, but is still known as a default.
  expect(defaultChord(press('+'))).toBe(true);
});

test('a chord in use changes hands only when asked to', async () => {
  const { setShortcut, shortcuts, shortcutAction } = await start();
  expect(setShortcut('lock', 'Ctrl+G')).toBe('group');
  // The refused attempt has changed nothing.
  expect(shortcuts).toEqual(defaults);
  expect(setShortcut('lock', 'Ctrl+G', true)).toBeUndefined();
  expect(shortcutAction(press('Ctrl+g'))).toBe('lock');
  expect(shortcuts.group).toBe('');
  expect(() => setShortcut('lock', 'Tab')).toThrow('reserved');
  // The argument is read before `start` empties the storage, so this is a restart with what was
  // saved.
  const next = await start(storage.get('keyboard-shortcuts'));
  expect(next.shortcuts).toEqual({ ...defaults, lock: 'Ctrl+G', group: '' });
  next.restoreShortcuts();
  expect(next.shortcuts).toEqual(defaults);
  expect(storage.size).toBe(0);
});

// Broken JSON, values that are no table, a chord that is no string, and ids that are no action.
test.each(['{', 'null', '7', '{"save":5,"nothing":"Q","__proto__":"Q"}'])(
  'stored %s leaves the defaults',
  async (text) => {
    expect((await start(text)).shortcuts).toEqual(defaults);
  },
);

test('of two actions stored with one chord the first runs, and Cmd is a matter of labels', async () => {
  const { shortcutAction, platformShortcut } = await start('{"undo":"Q","save":"Q"}');
  // The order of the action table decides, not that of the stored text, where undo comes first.
  expect(shortcutAction(press('q'))).toBe('save');
  expect(platformShortcut('Save (Ctrl+S)', 'MacIntel')).toBe('Save (Cmd+S)');
  expect(platformShortcut('Ctrl+S', 'Linux x86_64')).toBe('Ctrl+S');
});
