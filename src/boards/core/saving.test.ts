/*
 * Drives the saver and the opener against real files in a temporary folder, while plain variables
 * take the part of the user, the dialogs and the page. Each test sets these variables, sends a
 * board through save or autosave, and reads the files back with the open job to see what reached
 * the disk. The open board and the held files live in modules that all tests share, so the setup
 * resets them before each one. Calls to heardDirty play the page's reports: false after a switch
 * makes the saver accept what the page sends, and true makes an autosave write to a board that has
 * a file.
 */
import assert from 'node:assert/strict';
import {
  appendFile,
  copyFile,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, onTestFinished, test, vi } from 'vitest';
import { board as boardOf, drawing } from '../../../tests/small-scene.ts';
import { findAsset } from '../../media/core/assets.ts';
import { heldFiles, releaseFiles } from '../../media/core/held-files.ts';
import { registerFiles } from '../../media/core/import-files.ts';
import { intactAsset, searchWith } from '../../media/core/intact.ts';
import type { Scene } from '../../model/scene.ts';
import type { HostWindow } from '../../platform/host.ts';
import type { Command } from '../board-files.ts';
import { type BoardText, readBoard, writeBoard } from './board-text.ts';
import { hasUnnamed, keepAutosave } from './last-copy.ts';
import { boardLibrary } from './local-boards.ts';
import { behind, heardDirty, openBoard, switchBoard } from './open-board.ts';
import { boardOpener } from './opening.ts';
import { preserveRecovery, recoveryFolder } from './recovery.ts';
import { listRecoveries } from './recovery-startup.ts';
import { boardSaver } from './saving.ts';
import { queueWrite } from './write-queue.ts';

// The same jobs, without a thread.
vi.mock('./in-background.ts', async () => {
  // Vitest lifts the mock above the imports, so the jobs are imported inside the factory and not
  // taken from the top of the file. The first argument is dropped, and the rest go to the job as
  // the caller gave them. An error arrives as the thrown object itself, not as the message and
  // origin that the worker posts.
  const { jobs } = await import('./save-jobs.ts');
  return {
    inBackground: (_: string[], job: keyof typeof jobs, ...args: never[]) =>
      (jobs[job] as (...args: never[]) => unknown)(...args),
  };
});

/**
 * Nobody is signed in during these tests. That is why saveBoardOptions is expected to answer
 * cloud: false for a board without a name.
 */
const account = async () => {
  throw new Error('Sign in through Your boards first.');
};

/**
 * Holds whatever the tests write, but for the boards of saveElsewhere, and is removed after each
 * test.
 */
let profile = '';
/**
 * The path that both dialogs answer with, where null is a cancelled dialog. The setup doesn't
 * reset it, so a test that reaches a dialog sets it first.
 */
let chosen: string | null = null;
/** What the last dialog began with. */
let proposed = '';
/**
 * The user's answer when an open board would be discarded. With false, open gives null, and
 * newScene and openRecovery give false.
 */
let mayDiscard = true;
/**
 * What the page was told, in order. Tests empty it by setting its length to 0, because the canvas
 * goes on pushing into this same array.
 */
const commands: Command[] = [];
/** The button that the user presses in message boxes. */
let answer = 0;
let library: ReturnType<typeof boardLibrary>;
let saver: ReturnType<typeof boardSaver>;
let opener: ReturnType<typeof boardOpener>;
/** As the application does, anew at each start. */
let start: () => ReturnType<typeof boardOpener>;
beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'quillfen-'));
  library = boardLibrary(join(profile, 'My boards'));
  // These functions read chosen, mayDiscard and answer at the moment of the call, so a test can
  // change the user's mind after the setup or between two saves.
  const dialogs = {
    open: async () => (chosen ? [chosen] : null),
    save: async ({ path }: { path?: string }) => {
      proposed = path ?? '';
      return chosen;
    },
  };
  const canvas = {
    window: () => ({}) as HostWindow,
    confirmDiscard: async () => mayDiscard,
    sendCommand: (command: Command) => commands.push(command),
  };
  const showDialog = async () => ({ response: answer });
  const cacheDir = join(profile, 'media-cache');
  // Takes the place of the upload, and its message has to reach whoever called save unchanged.
  const saveToCloud = () =>
    Promise.reject(new Error('Your account changed or cannot create cloud boards. Save locally or sign in again.'));
  const isHosted = () => false;
  saver = boardSaver({
    profile,
    cacheDir,
    dialogs,
    library,
    account,
    canvas,
    showDialog,
    saveToCloud,
    isHosted,
    movedTo: async () => {},
  });
  // The opener is built on a function of the saver, so the saver has to exist first. Calling start
  // again gives a new opener over the same saver and profile, which has to learn from the disk
  // what an earlier one did.
  const { buildOn } = saver;
  start = () => boardOpener({ profile, cacheDir, dialogs, library, canvas, showDialog, isHosted, buildOn });
  opener = start();
  mayDiscard = true;
  answer = 0;
  commands.length = 0;
  // Copies held for an earlier test would otherwise still be there to bring back a medium that a
  // test wants lost.
  releaseFiles([...heldFiles().keys()]);
  // The search for lost media is set for the whole module, so it has to be pointed at the saver of
  // this test and its profile.
  searchWith(saver.rescue);
  // The switch comes first, then the clean report. After a switch the saver refuses what the page
  // sends until heardDirty(false) shows that the page has the new board.
  switchBoard(null);
  heardDirty(false);
});
afterEach(() => rm(profile, { recursive: true }));

const note = (text: string) => ({ id: 'n', type: 'note', name: 'Note', x: 0, y: 0, w: 9, h: 9, locked: false, text });
/** The page sends a board that holds this text. */
const board = async (text: string): Promise<BoardText> =>
  writeBoard({ version: 1, items: [note(text)], annotations: [], groups: [], layers: [] });
/** The text of a board that the core hands to the page, or of one in a file. */
const textOf = (scene: unknown) =>
  (readBoard((scene as { bytes: BoardText }).bytes) as { items: { text: string }[] }).items[0]?.text;
/**
 * Goes through the open job instead of comparing bytes, so a file that can't be opened fails the
 * test. It gives the text of the first item, or undefined for a board without items.
 */
async function read(file: string): Promise<string | undefined> {
  const { jobs } = await import('./save-jobs.ts');
  return textOf({ bytes: (await jobs.open(file, profile)).scene });
}
const openFile = (file: string) => {
  chosen = file;
  return opener.open();
};
const recovery = () => read(join(profile, 'recovery.pelliton'));
const changed = { message: 'Board changed before saving.' };

test('a first save goes to My boards under the chosen name, and the next ones follow', async () => {
  // No choice at all, a blank name, a name of 151 characters and an unknown destination are all
  // refused with the same message.
  for (const choice of [
    undefined,
    { name: ' ', destination: 'local' },
    { name: 'x'.repeat(151), destination: 'local' },
    { name: 'Trip', destination: 'moon' },
  ])
    await assert.rejects(saver.save(board('a'), false, choice), {
      message: 'Use Save board to choose a name and destination.',
    });
  await assert.rejects(saver.save(board('a'), false, { name: 'Trip', destination: 'cloud' }), {
    message: 'Your account changed or cannot create cloud boards. Save locally or sign in again.',
  });
  // Five refused saves lie behind this, the last of them by the cloud. None of them may have given
  // the board a name.
  assert.deepEqual(await saver.saveBoardOptions(), { needsName: true, cloud: false, workspace: 'My workspace' });
  const saved = await saver.save(board('a'), false, { name: 'Trip', destination: 'local' });
  const path = openBoard().path ?? '';
  assert.deepEqual(saved, { path, name: 'Trip', homeSaved: true });
  assert.deepEqual(await saver.saveBoardOptions(), { needsName: false });
  assert.deepEqual(await saver.autosave(board('b')), { path });
  // Nobody has changed the board: nothing is written.
  assert.deepEqual([(await readdir(profile)).includes('recovery.pelliton'), await read(path)], [false, 'a']);
  // With a change reported, the same autosave now writes twice: 'b' goes into recovery.pelliton
  // and into the board's own file.
  heardDirty(true);
  assert.deepEqual(await saver.autosave(board('b')), { path });
  assert.deepEqual([await recovery(), await read(path)], ['b', 'b']);
  assert.deepEqual(await saver.save(board('c'), false), saved);
  assert.equal(await read(path), 'c');
  // Opened as a file, it still has its name.
  assert.equal((await openFile(path))?.name, 'Trip');
  // So has a copy, which nobody would find in the library's folder.
  heardDirty(false);
  chosen = join(profile, 'Copy.pelliton');
  // The board had a file in the library before, and the result says moved: true. The first save as
  // of an untitled board is expected without that key. The library's file keeps 'c', so later text
  // goes to the copy alone.
  const copy = await saver.save(board('d'), true);
  assert.deepEqual([basename(proposed), proposed.startsWith(profile)], ['Trip.pelliton', false]);
  assert.deepEqual(copy, { path: chosen, name: 'Copy.pelliton', homeSaved: false, moved: true });
  assert.equal(await read(path), 'c');
});

test('what a save that was cut off has left behind a board of the library goes as that is opened', async () => {
  await saver.save(board('a'), false, { name: 'Trip', destination: 'local' });
  const path = openBoard().path!;
  const { size } = await stat(path);
  // These bytes stand for a save that stopped halfway. Opening has to find the complete board in
  // front of them and cut the file back to the size it had.
  await appendFile(path, 'half of the next one');
  assert.equal(textOf((await openFile(path))?.scene), 'a');
  assert.equal((await stat(path)).size, size);
});

test('an autosave is sent only the drawings that are new, and holds all of them', async () => {
  const stroke = (id: string, width = 3) => JSON.stringify(drawing(id, { width }));
  // A string is a new part with one or more drawings, and a number points to a part of the
  // autosave before, counted from 0. New parts are appended to the board's text in order, and each
  // is announced by its length in bytes. Characters wouldn't do, as the é in one of the ids takes
  // two bytes.
  const autosave = (drawings: (string | number)[]) => {
    const added = drawings.filter((part) => typeof part === 'string');
    const text = Buffer.concat([writeBoard(boardOf()), ...added.map((part) => Buffer.from(part))]);
    const sent = drawings.map((part) =>
      typeof part === 'number' ? { last: part } : { bytes: Buffer.byteLength(part) },
    );
    return saver.autosave(Promise.resolve(new Uint8Array(text)), sent);
  };
  const strokes = async () => {
    const { jobs } = await import('./save-jobs.ts');
    const { scene } = await jobs.open(join(profile, 'recovery.pelliton'), profile);
    return (readBoard(scene) as Scene).annotations.map(({ id }) => id).join(' ');
  };
  // This leaves two parts: part 0 holds a and é, part 1 holds c. The next call asks for part 1,
  // then a new d, then part 0, which gives c d a é. The parts are then counted anew, so 0 in the
  // call after that means c.
  await autosave([`${stroke('a')},${stroke('é')}`, stroke('c')]);
  assert.equal(await strokes(), 'a é c');
  await autosave([1, stroke('d'), 0]);
  assert.equal(await strokes(), 'c d a é');
  // A new drawing is checked although it comes outside the board's text. A refused autosave leaves
  // the recovery file as it was, and the last line reads it again to prove it.
  await assert.rejects(autosave([0, stroke('e', -1)]), { message: 'Invalid annotation width.' });
  assert.equal(await strokes(), 'c d a é');
});

test('a first save that the library can not enter leaves the board unnamed, and no file', async () => {
  // Makes the step that enters a board in the library fail as on a full disk. The code ENOSPC has
  // to become the readable message, and neither a path nor a file may stay behind, or the board
  // would count as saved.
  library.remember = async () => Promise.reject(Object.assign(new Error('ENOSPC: write'), { code: 'ENOSPC' }));
  await assert.rejects(saver.save(board('a'), false, { name: 'Trip', destination: 'local' }), {
    message: 'Could not save this scene. The disk is full. Free some space and try again.',
  });
  assert.deepEqual([openBoard().path, await readdir(library.directory)], [null, []]);
});

test('save as asks for a place, and a board that is invalid never gets that far', async () => {
  chosen = join(profile, 'Trip');
  await assert.rejects(saver.save(Promise.resolve(writeBoard({})), true), {
    message: 'This is not a supported Quillfen scene.',
  });
  assert.deepEqual(await saver.save(board('a'), true), {
    path: `${chosen}.pelliton`,
    name: 'Trip.pelliton',
    homeSaved: false,
  });
  const path = openBoard().path ?? '';
  // The name that was typed is free, but not with its ending.
  for (const [button, text] of [
    [0, 'a'],
    [1, 'b'],
  ] as const) {
    // Answer 0 keeps the file with 'a' and the save gives nothing. Answer 1 replaces it with 'b'.
    answer = button;
    assert.equal(Boolean(await saver.save(board('b'), true)), button === 1);
    assert.equal(await read(path), text);
  }
  // The next autosave would replace it.
  chosen = join(profile, 'recovery.pelliton');
  await assert.rejects(saver.save(board('c'), true), /Choose another name/);
  // A cancelled dialog is no failure: the save gives null and the file keeps its text.
  chosen = null;
  assert.equal(await saver.save(board('c'), true), null);
  assert.equal(await read(path), 'b');
});

test('a copy of a board that is kept elsewhere leaves that as saved as it was', async () => {
  const save = () => Promise.reject(new Error('Not asked for.'));
  // Both functions of this place reject, so the test fails if saving a copy calls either. The
  // board is clean before and has to be clean after, because the copy says nothing about the place
  // where the board is kept.
  switchBoard(null, { place: { save, autosave: save } });
  heardDirty(false);
  chosen = join(profile, 'Copy.pelliton');
  await saver.save(board('a'), true);
  assert.deepEqual([await read(chosen), openBoard().dirty], ['a', false]);
});

test('what a page sends is never saved into another board', async () => {
  chosen = join(profile, 'a.pelliton');
  await saver.save(board('a'), true);
  // The switch waits in the queue while both saves are called, so at the time of the call board a
  // is still open. Their turn comes after the switch, and they have to notice that the board is
  // another one by then. Awaiting the switch here would lose that order.
  const opening = queueWrite(async () => switchBoard(null));
  const saves = [saver.save(board('late'), false), saver.autosave(board('late'))];
  for (const save of saves) await assert.rejects(save, changed);
  await opening;
  // The page still shows the old board.
  await assert.rejects(saver.autosave(board('later')), changed);
  await assert.rejects(saver.save(board('later'), true), changed);
  // The listing has no recovery.pelliton, so the refused saves didn't write there either.
  assert.deepEqual(await readdir(profile), ['My boards', 'a.pelliton', 'board-places.json']);
  assert.equal(await read(chosen), 'a');
  // A reported change may still come from the old board, so it doesn't prove that the page has
  // moved on. The clean report does, and the next autosave is taken, with path null because the
  // new board has no file.
  heardDirty(true);
  await assert.rejects(saver.autosave(board('changed meanwhile')), changed);
  heardDirty(false);
  assert.deepEqual(await saver.autosave(board('new')), { path: null });
});

test('a file that another program moved or changed is left alone until the user saves', async () => {
  const file = (chosen = join(profile, 'a.pelliton'));
  await saver.save(board('a'), true);
  heardDirty(true);
  // Touched, and put there again: no change.
  await utimes(file, 1, 1);
  await saver.autosave(board('a'));
  // A copy renamed over the original is a different file with the same content. Neither a new time
  // nor a new file identity may count as a change by itself, or a sync program could stop the
  // autosaves.
  await copyFile(file, join(profile, 'b.pelliton'));
  await rename(join(profile, 'b.pelliton'), file);
  await saver.autosave(board('a'));
  await rename(file, join(profile, 'b.pelliton'));
  // The file is gone but its folder is there. The autosave fails, yet 'b' is in the recovery copy,
  // and the user's own save then writes the file again under its old path.
  await assert.rejects(saver.autosave(board('b')), {
    message: "This board's file was moved or deleted by another program. Save the board to write it again.",
  });
  assert.equal(await recovery(), 'b');
  await saver.save(board('c'), false);
  assert.deepEqual([await read(file), await read(join(profile, 'b.pelliton'))], ['c', 'a']);
  // An autosave leaves this foreign text alone and puts nothing aside. The user's own save
  // replaces it, and with that a copy named after the board appears among the recoveries.
  await writeFile(file, 'somebody else');
  await assert.rejects(saver.autosave(board('d')), /changed by another program/);
  assert.deepEqual(await listRecoveries(profile), []);
  await saver.save(board('e'), false);
  assert.equal(await read(file), 'e');
  assert.match((await listRecoveries(profile))[0]?.name ?? '', /^a - recovered/);
  // The message may come after the save has resolved, so the test waits for it.
  await vi.waitFor(() => assert.deepEqual(commands.at(-1), { type: 'board-kept', value: 'a' }));
});

test('a stick that is pulled out holds a board up until it is back, and the board is safe here meanwhile', async () => {
  const stick = join(profile, 'stick');
  await mkdir(stick);
  const file = (chosen = join(stick, 'a.pelliton'));
  await saver.save(board('a'), true);
  // Renaming the folder takes the file and its place away together, as a pulled drive does. This
  // has to give another message than a file missing from a folder that still exists, and autosaves
  // go on by themselves once the folder is back.
  await rename(stick, `${stick}-away`);
  heardDirty(true);
  await assert.rejects(saver.autosave(board('b')), /Connect its drive again/);
  assert.equal(await recovery(), 'b');
  await rename(`${stick}-away`, stick);
  await saver.autosave(board('c'));
  assert.equal(await read(file), 'c');
});

test('a copy of a board that had a name opens under it', async () => {
  const file = (chosen = join(profile, 'a.pelliton'));
  await saver.save(board('a'), true);
  for (const [name, shown] of [
    ['Chairs', 'Chairs (recovered)'],
    ['Untitled board', 'Recovered board'],
  ] as const) {
    const copy = await preserveRecovery(file, recoveryFolder(profile), name);
    // A copy is opened by its file name within the recovery folder. openRecovery can answer false,
    // and Object lets the comparison fail on the name then.
    assert.equal(Object(await opener.openRecovery(basename(copy))).name, shown);
  }
});

test('whatever takes the place of an untitled board, its last autosave is kept first', async () => {
  const file = (chosen = join(profile, 'a.pelliton'));
  await saver.save(board('a'), true);
  // Each entry holds a way to replace the open board, the path expected afterwards and whether the
  // new board counts as changed. Boards from a recovery have no path and count as changed, even
  // when recovery.pelliton itself is picked in the dialog.
  const steps: [() => Promise<unknown>, string | null, boolean][] = [
    [opener.open, file, false],
    [opener.newScene, null, false],
    [async () => opener.openRecovery((await listRecoveries(profile)).at(-1)?.id), null, true],
    [opener.recover, null, true],
    [() => openFile(join(profile, 'recovery.pelliton')), null, true],
  ];
  for (const [i, [step, path, dirty]] of steps.entries()) {
    await opener.newScene();
    heardDirty(false);
    // An untitled board is written to recovery.pelliton although no change was reported, unlike a
    // board with a file. The step then has to put that copy aside before the next autosave can
    // replace it.
    await saver.autosave(board(`untitled ${i}`));
    assert.ok(await step());
    assert.deepEqual([openBoard().path, !!openBoard().dirty], [path, dirty]);
    // After round 0 there is one copy, after round 4 there are five. The newScene at the start of
    // a round leaves the board of the round before, which nobody edited, so it may not add one.
    assert.equal((await listRecoveries(profile)).length, i + 1);
  }
  const names = (await readdir(join(profile, 'local-recoveries'))).map((name) =>
    join(profile, 'local-recoveries', name),
  );
  assert.deepEqual((await Promise.all(names.map(read))).sort(), [
    'untitled 0',
    'untitled 1',
    'untitled 2',
    'untitled 3',
    'untitled 4',
  ]);
});

test('a copy that was edited is kept under the name of its board, and the user hears of it once', async () => {
  const scene = JSON.parse(Buffer.from(await board('a')).toString());
  const load = { scene, assets: [], name: 'Chairs (local recovery)', recovery: 'local' as const };
  await opener.openElsewhere(async () => ({ load }));
  // The clean report says that the page has the board, and the second one that the user edited it.
  // Without the second, leaving the board would keep nothing, as the end of this test shows with
  // Lamps.
  heardDirty(false);
  heardDirty(true);
  await saver.autosave(board('Written while the service was down'));
  commands.length = 0;
  await opener.openElsewhere(async () => ({ load: { ...load, name: 'Lamps' } }));
  assert.deepEqual(
    commands.map((command) => (typeof command === 'string' ? command : command.type)),
    ['board-opening', 'board-kept', 'cloud-board'],
  );
  // The board was opened as 'Chairs (local recovery)', but the copy goes by 'Chairs'. Otherwise
  // the addition would pile up with each recovery.
  assert.deepEqual(commands[1], { type: 'board-kept', value: 'Chairs' });
  assert.match((await listRecoveries(profile))[0]?.name ?? '', /^Chairs - recovered/);
  heardDirty(false);
  commands.length = 0;
  await opener.newScene();
  assert.deepEqual(commands, [{ type: 'board-opening' }]);
});

test('whoever has left the board that another hosts finds its copy under its name', async () => {
  // No save has named this board. The name comes from what the callback gives, and it has to
  // follow the autosave into the recoveries.
  await opener.openUntitled(async () => ({ name: 'Harbour' }));
  heardDirty(false);
  heardDirty(true);
  await saver.autosave(board('From both'));
  await opener.newScene();
  assert.match((await listRecoveries(profile))[0]?.name ?? '', /^Harbour - recovered/);
});

test('nobody hears at each start of the copy that he knows of', async () => {
  heardDirty(true);
  await saver.autosave(board('yesterday'));
  // Moves yesterday's autosave into the recoveries, before any opener could tell the user of it.
  await keepAutosave(profile);
  const told = [];
  for (const _ of ['today', 'tomorrow']) {
    switchBoard(null);
    heardDirty(false);
    commands.length = 0;
    // Each round builds a new opener, so what the user has been told can't be remembered in the
    // opener alone. The first start tells of the copy and the second is silent, though the copy is
    // still there.
    await start().newScene();
    told.push(commands.some((command) => Object(command).type === 'board-kept'));
  }
  assert.deepEqual(told, [true, false]);
});

test('who opens the copy of the last board is not told where that is', async () => {
  heardDirty(true);
  await saver.autosave(board('yesterday'));
  await keepAutosave(profile);
  // As after a start.
  switchBoard(null);
  heardDirty(false);
  commands.length = 0;
  const [copy] = await listRecoveries(profile);
  // The user has found this copy himself, so board-opening is the one message expected, without a
  // board-kept.
  await opener.openRecovery(copy?.id);
  assert.deepEqual(commands, [{ type: 'board-opening' }]);
});

test('an autosave that could not be kept at the start is not replaced before it is', async () => {
  await saver.autosave(board('yesterday'));
  const recoveries = join(profile, 'local-recoveries');
  // Like a full disk, this takes no new folder.
  await writeFile(recoveries, '');
  switchBoard(null);
  heardDirty(false);
  // Failing to keep the copy doesn't reject here, so a start can go on. The price is paid by the
  // next autosave, which has to refuse as long as 'yesterday' would be lost.
  await keepAutosave(profile);
  await assert.rejects(saver.autosave(board('today')), /^Error: Could not keep a recovery copy\./);
  assert.equal(await read(join(profile, 'recovery.pelliton')), 'yesterday');
  const path = join(profile, 'own.pelliton');
  chosen = path;
  await saver.save(board('own'), true);
  // A board with its own file can still be saved there. The autosave writes 'own, later' into that
  // file and leaves 'yesterday' in recovery.pelliton.
  heardDirty(true);
  await saver.autosave(board('own, later'));
  assert.deepEqual([await read(path), await read(join(profile, 'recovery.pelliton'))], ['own, later', 'yesterday']);
  // With the blocking file gone, the next autosave first puts 'yesterday' aside and then writes
  // 'today' in its place.
  await rm(recoveries);
  await saver.autosave(board('today'));
  const [copy] = await listRecoveries(profile);
  assert.equal(await read(join(recoveries, copy?.id ?? '')), 'yesterday');
  assert.equal(await read(join(profile, 'recovery.pelliton')), 'today');
});

test('a saved board leaves no copy behind, and one whose file is behind a copy with its name', async () => {
  const copies = async () => (await listRecoveries(profile)).map(({ name }) => name.split(' - ')[0]);
  await saver.save(board('a'), false, { name: 'Chairs', destination: 'local' });
  heardDirty(true);
  await saver.autosave(board('b'));
  // Both the file and the recovery copy hold 'b', so there is nothing to rescue. Once the file is
  // deleted, the autosave of 'c' reaches the recovery copy alone, and that one is kept as Chairs.
  await keepAutosave(profile);
  assert.deepEqual(await listRecoveries(profile), []);
  await rm(openBoard().path!);
  await assert.rejects(saver.autosave(board('c')), /moved or deleted/);
  await keepAutosave(profile);
  assert.deepEqual(await copies(), ['Chairs']);
  await opener.newScene();
  heardDirty(false);
  heardDirty(true);
  await saver.autosave(board('d'));
  await keepAutosave(profile);
  assert.deepEqual((await copies()).sort(), ['Chairs', 'Untitled board']);
});

/** A board with a picture, in a file beside which nothing is kept. As after a long film, the last copy was slow. */
async function saveElsewhere(text?: string): Promise<{ file: string; id: string }> {
  const { id } = await picture('elsewhere', text);
  // The board gets a temporary folder outside the profile, which afterEach doesn't remove, so this
  // test cleans it up itself.
  const file = (chosen = join(await mkdtemp(join(tmpdir(), 'quillfen-')), 'Coast.pelliton'));
  onTestFinished(() => rm(dirname(file), { recursive: true }));
  await saver.save(boardWith(id), true);
  // The last copy is said to have ended now and to have taken 60,000 ms. The file then waits
  // twenty times as long, 1,200,000 ms, which is the upper limit in the tests below.
  openBoard().copied = { at: performance.now(), took: 60_000 };
  return { file, id };
}
/** How many pictures a saved board has. */
const count = async (file = join(profile, 'recovery.pelliton')) => (await pictures(file)).length;

test('a file whose media would all be copied waits, until it is time or the board leaves', async () => {
  const { file, id } = await saveElsewhere();
  // A change of the view alone isn't worth a copy: the autosave names no time to ask again and
  // writes no recovery file.
  heardDirty('view');
  assert.deepEqual(await saver.autosave(boardWith(id)), { path: file });
  assert.equal((await readdir(profile)).includes('recovery.pelliton'), false);
  heardDirty(true);
  // The new picture goes into the recovery copy at once, which has two, while the file still has
  // one. The answer tells the page in how many milliseconds to ask again.
  const { again } = Object(await saver.autosave(boardWith(id, id)));
  assert.ok(again > 1_000_000 && again <= 1_200_000);
  assert.deepEqual([await count(), await count(file)], [2, 1]);
  // Sets the clock of the system back by an hour. The wait has to rest on performance.now, or it
  // could grow by 3,600,000 ms. The real function is taken out first, because the replacement
  // calls it.
  const { now } = Date;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() - 3_600_000);
  assert.ok(Object(await saver.autosave(boardWith(id, id))).again <= 1_200_000);
  clock.mockRestore();
  // Once it is time, the page asks again.
  heardDirty(false);
  // Moves the last copy back by the whole wait, so the file is due. It is written though the page
  // reports no new change, because it still lacks the second picture.
  openBoard().copied!.at -= 1_200_000;
  assert.deepEqual(await saver.autosave(boardWith(id, id)), { path: file });
  assert.equal(await count(file), 2);
  openBoard().copied = { at: performance.now(), took: 60_000 };
  heardDirty(true);
  await saver.autosave(boardWith(id));
  heardDirty(false);
  // A board that is leaving has no later autosave to wait for, so its file is written at once,
  // however long the last copy took.
  openBoard().isLeaving = true;
  await saver.autosave(boardWith(id));
  assert.deepEqual([await count(file), behind(openBoard())], [1, undefined]);
  await keepAutosave(profile);
  assert.deepEqual(await listRecoveries(profile), []);
});

test('of a large board no edit makes two copies: its file follows later than the first recovery copy', async () => {
  const { id } = await saveElsewhere('x'.repeat(101e6));
  // A copy that took no time and lies far back would make the file due at once. What still holds
  // it up is the size of the picture, about 101 MB, and the edit goes into the recovery copy
  // first.
  openBoard().copied = { at: -1e9, took: 0 };
  heardDirty(true);
  assert.ok(Object(await saver.autosave(boardWith(id))).again > 5000);
  assert.deepEqual([behind(openBoard()), await count()], ['work', 1]);
});

test('what a file lacks when the application dies is offered at the start and with the file', async () => {
  const { file, id } = await saveElsewhere();
  heardDirty(true);
  await saver.autosave(boardWith(id, id));
  /** The next start. */
  const start = async () => {
    switchBoard(null);
    heardDirty(false);
    await keepAutosave(profile);
    return hasUnnamed(profile);
  };
  // Opens the file with the given answer to the question about a newer copy: 2 takes the copy, 1
  // the file as it is. It gives the number of pictures, the recovery mark and whether the board
  // still belongs to the file.
  const open = async (button: number) => {
    answer = button;
    const opened = await openFile(file);
    heardDirty(false);
    const { items } = readBoard((opened!.scene as unknown as { bytes: BoardText }).bytes) as Scene;
    return [items.length, opened?.recovery, openBoard().path === file];
  };
  assert.equal(await start(), true);
  assert.match((await listRecoveries(profile))[0]?.name ?? '', /^Coast - recovered/);
  assert.deepEqual(await open(2), [2, 'newer', true]);
  // It dies again before anything was saved.
  await start();
  assert.deepEqual(await open(2), [2, 'newer', true]);
  // Whoever opens it before the next start has kept the last changes gets these, not what was kept before.
  openBoard().copied = { at: performance.now(), took: 60_000 };
  heardDirty(true);
  await saver.autosave(boardWith(id, id, id));
  switchBoard(null);
  heardDirty(false);
  // The step passed in fails, so the autosave with three pictures stays in recovery.pelliton while
  // an older copy with two lies among the recoveries. Opening the file has to offer the one with
  // three.
  await keepAutosave(profile, () => Promise.reject(new Error('Not yet.')));
  assert.deepEqual(await open(2), [3, 'newer', true]);
  openBoard().isLeaving = true;
  await saver.autosave(boardWith(id, id));
  assert.equal(await start(), false);
  assert.deepEqual(await open(2), [2, undefined, true]);
  // Who wants the file as it is, isn't asked twice.
  openBoard().copied = { at: performance.now(), took: 60_000 };
  heardDirty(true);
  await saver.autosave(boardWith(id));
  await start();
  // The file has two pictures and the newer copy has one. After the file was chosen, even answer 2
  // gives two pictures without a mark, so the question wasn't put again.
  assert.deepEqual(await open(1), [2, undefined, true]);
  assert.deepEqual(await open(2), [2, undefined, true]);
});

test('a copy says whose it is: no board is offered with the file of another', async () => {
  const first = (chosen = join(profile, 'Campaign.pelliton'));
  await saver.save(board('Campaign'), true);
  heardDirty(true);
  await saver.autosave(board('Campaign, revised'));
  const second = (chosen = join(profile, 'Film two.pelliton'));
  await opener.newScene();
  heardDirty(false);
  await saver.save(board('Film two'), true);
  // The recovery copy can't be written any more, and the application dies.
  heardDirty(true);
  await rename(join(profile, 'recovery.pelliton'), join(profile, 'away'));
  // A folder at this path makes writing the recovery copy fail. Afterwards the older copy is put
  // back, so the profile looks as if the application had died while Film two was open and the copy
  // was still Campaign's.
  await mkdir(join(profile, 'recovery.pelliton'));
  await assert.rejects(saver.autosave(board('Film two, revised')));
  await rm(join(profile, 'recovery.pelliton'), { recursive: true });
  await rename(join(profile, 'away'), join(profile, 'recovery.pelliton'));
  switchBoard(null);
  heardDirty(false);
  await keepAutosave(profile);
  answer = 2;
  // Answer 2 would take a newer copy if one were offered. Film two has to open with its own text,
  // and Campaign with its revision.
  for (const [file, text] of [
    [second, 'Film two'],
    [first, 'Campaign, revised'],
  ] as const)
    assert.equal(textOf((await openFile(file))?.scene), text);
  assert.deepEqual(await listRecoveries(profile), []);
});

test('when its file goes or is written over, the last copy of a board is put aside, and the user is told', async () => {
  const spoil = { deleted: (file: string) => rm(file), 'written over': (file: string) => writeFile(file, 'another') };
  for (const [name, step] of Object.entries(spoil)) {
    const file = (chosen = join(profile, `${name}.pelliton`));
    await saver.save(board('a'), true);
    heardDirty(true);
    await saver.autosave(board(`a week of work, ${name}`));
    heardDirty(false);
    // Until here the file held the same text as the recovery copy, which could have been dropped.
    // Now that copy is the last one, so leaving the board has to look at the file again and not
    // rely on the last save.
    await step(file);
    commands.length = 0;
    await opener.newScene();
    heardDirty(false);
    assert.deepEqual(commands.at(-1), { type: 'board-kept', value: name });
    const [copy] = await listRecoveries(profile);
    assert.equal(await read(join(recoveryFolder(profile), copy!.id)), `a week of work, ${name}`);
  }
});

test('a picture that is lost keeps no words from being saved', async () => {
  const { id, path } = await picture('lost');
  // Lets go of the held copy before the picture is deleted, so that nothing can bring it back.
  releaseFiles([...heldFiles().keys()]);
  await rm(path);
  const scene = JSON.parse(Buffer.from(await boardWith(id)).toString()) as Scene;
  const comment = { id: 'c', author: 'Mara', text: 'Darker', start: 0, created: 1, resolved: false };
  Object.assign(scene.items[0]!, { reviewComments: [comment] });
  scene.items.push(note('A day of work') as Scene['items'][number]);
  // The autosave reports the missing picture, but the words are kept all the same. In the copy a
  // text stands in the picture's place, with its name and the comment on it, and the other note is
  // unchanged.
  await assert.rejects(saver.autosave(Promise.resolve(writeBoard(scene))), /^Error: Missing media: Coast/);
  await opener.newScene();
  const [copy] = await listRecoveries(profile);
  const { jobs } = await import('./save-jobs.ts');
  const kept = readBoard((await jobs.open(join(recoveryFolder(profile), copy!.id), profile)).scene) as Scene;
  assert.deepEqual(
    kept.items.map(({ text }) => text),
    ['Coast isn’t in this copy.\nMara: Darker', 'A day of work'],
  );
});

test('a file that is left for another one gets what it lacks', async () => {
  const { file, id } = await saveElsewhere();
  heardDirty(true);
  await saver.autosave(boardWith(id, id));
  chosen = join(profile, 'next.pelliton');
  // The first file has one picture and the recovery copy two. Saving three under another name
  // writes them to both files, so the one left behind isn't missing anything either.
  await saver.save(boardWith(id, id, id), true);
  assert.deepEqual([await count(file), await count(chosen), behind(openBoard())], [3, 3, undefined]);
});

test('an interrupted upload opens as a copy, and a file that can not be read changes nothing', async () => {
  const file = (chosen = join(profile, 'a.pelliton'));
  await saver.save(board('a'), true);
  await rename(file, (chosen = join(profile, 'a.pelliton.pending')));
  const opened = await opener.open();
  assert.deepEqual([textOf(opened?.scene), opened?.name, opened?.recovery], ['a', basename(chosen), 'local']);
  // Without a path, later saves can't go into the interrupted upload, and the user has to choose a
  // place.
  assert.equal(openBoard().path, null);
  const before = openBoard();
  await mkdir((chosen = join(profile, 'folder')));
  await assert.rejects(opener.open(), { message: 'Invalid or oversized scene archive.' });
  mayDiscard = false;
  assert.deepEqual(
    [await opener.open(), await opener.newScene(), await opener.openRecovery('x')],
    [null, false, false],
  );
  // Compares the object itself: after the failed opening and the three declined steps the open
  // board hasn't even been replaced by an equal one.
  assert.equal(openBoard(), before);
});

test('the many drawings of a board follow it to the page that shows it, and to no other', async () => {
  const points = Array.from({ length: 15_000 }, (_, x) => ({ x, y: 0 }));
  const drawings = ['a', 'b', 'c', 'd', 'e'].map((id) => drawing(id, { points }));
  const file = (chosen = join(profile, 'a.pelliton'));
  await saver.save(Promise.resolve(writeBoard(boardOf({ annotations: drawings }))), true);
  const opened = await openFile(file);
  // Passes an empty answer through unread, because that is how nextDrawings says there are no
  // more.
  const read = (text: unknown) => text && readBoard((text as { bytes: BoardText }).bytes);
  assert.deepEqual((read(opened?.scene) as Scene).annotations, []);
  const came: unknown[] = [];
  for (;;) {
    const next = read(await opener.nextDrawings(opened?.drawings));
    if (!next) break;
    came.push(...(next as unknown[]));
  }
  assert.deepEqual(came, drawings);
  // Opening the same file again counts as another board. The old handle is refused, so drawings
  // can't reach a page that shows something else.
  await openFile(file);
  await assert.rejects(opener.nextDrawings(opened?.drawings), { message: 'Another board has been opened meanwhile.' });
});

/** A board with these pictures. */
const boardWith = async (...assets: string[]): Promise<BoardText> => {
  const image = { ...note(''), type: 'image', name: 'Coast', text: undefined };
  // The items are numbered i0, i1 and so on, so one picture can be given twice. boardWith(id, id)
  // is a board with two pictures of the same content.
  const items = assets.map((assetId, at) => ({ ...image, id: `i${at}`, assetId }));
  return writeBoard({ version: 1, items, annotations: [], groups: [], layers: [] });
};
/** What the pictures of a saved board are. */
async function pictures(file: string): Promise<string[]> {
  const { jobs } = await import('./save-jobs.ts');
  const { scene, assets } = await jobs.open(file, join(profile, 'looked-at'));
  // Follows each item to the file that was unpacked for it, so the contents come in the order of
  // the items, with repeats. An item without a file makes this fail.
  const paths = new Map(assets.map(({ id, path }) => [id, path]));
  const { items } = readBoard(scene) as Scene;
  return Promise.all(items.map(({ assetId = '' }) => readFile(paths.get(assetId)!, 'utf8')));
}
async function picture(folder: string, text = 'the coast'): Promise<{ id: string; path: string }> {
  // Calls with the same folder write to the same path, so a test can give one path several
  // contents and get an id for each.
  const path = join(profile, folder, 'coast.png');
  await mkdir(join(profile, folder), { recursive: true });
  await writeFile(path, text);
  const { assets } = await registerFiles([path], '');
  return { id: assets[0]!.id, path };
}
const pathOf = (id: string) => findAsset(id)!.path;

test('a medium whose file has gone comes back from the last save, and only from there', async () => {
  const { id, path } = await picture('a');
  await saver.autosave(boardWith(id));
  await rm(path);
  const saved = findAsset(id)!;
  // Two searches for the same medium at once both have to succeed. With the recovery file gone
  // there is no save left to take it from, and the answer is false.
  assert.deepEqual(await Promise.all([saver.rescue(saved), saver.rescue(saved)]), [true, true]);
  assert.equal(await readFile(pathOf(id), 'utf8'), 'the coast');
  await rm(join(profile, 'recovery.pelliton'));
  assert.equal(await saver.rescue(findAsset(id)!), false);
});

test('a medium is saved even if its file goes before the first save, or while it is off the board', async () => {
  const { id, path } = await picture('b');
  await rm(path);
  await saver.autosave(boardWith(id));
  // The later autosaves replace a recovery file that had the picture with ones that don't. It has
  // to outlast several of them, since an undo can reach back further than one save.
  for (let times = 0; times < 3; times++) await saver.autosave(boardWith());
  // An undo brings it back.
  await saver.autosave(boardWith(id));
  assert.equal(await readFile(pathOf(id), 'utf8'), 'the coast');
});

/** Writes into the file that is there. */
const overwrite = async (path: string, text: string) => {
  // Sets the time five seconds ahead, so that the change shows even where two writes fall into the
  // same tick of the file system.
  await writeFile(path, text);
  await utimes(path, new Date(), new Date(Date.now() + 5000));
};

test('a board keeps each version of a file that was dropped, whatever has been written over it', async () => {
  const first = await picture('v');
  await saver.autosave(boardWith(first.id));
  await overwrite(first.path, 'the coast by night');
  const second = await picture('v', 'the coast by night');
  // All three pictures share one path, and the third is written there after the second is deleted.
  // Each id still has to lead to the content it was registered with.
  await rm(second.path);
  const third = await picture('v', 'another coast');
  const both = await boardWith(first.id, second.id);
  const file = (chosen = join(profile, 'both.pelliton'));
  await saver.save(Promise.resolve(both), true);
  assert.deepEqual(await pictures(file), ['the coast', 'the coast by night']);
  // The screen shows the same, and what is taken off the board comes back by an undo.
  assert.equal(await readFile((await intactAsset(first.id))!.path, 'utf8'), 'the coast');
  await saver.autosave(boardWith());
  // The order is reversed against the first save, which shows that contents follow the ids and not
  // their place on the board.
  await saver.save(boardWith(second.id, first.id), false);
  assert.deepEqual(await pictures(file), ['the coast by night', 'the coast']);
  await saver.save(boardWith(third.id), false);
  await saver.save(boardWith(), false);
  await rm(third.path);
  await picture('v', 'the coast in rain');
  await saver.save(boardWith(third.id), false);
  assert.deepEqual(await pictures(file), ['another coast']);
});

test('when nothing has kept a medium that is written over, the board has what is there, and says so', async () => {
  const { id, path } = await picture('o');
  releaseFiles([...heldFiles().keys()]);
  await overwrite(path, 'the coast by night');
  // The commands aren't emptied between the rounds, so the second save may not report the same
  // picture again.
  for (const times of [1, 2]) {
    await saver.autosave(boardWith(id));
    assert.deepEqual(await pictures(join(profile, 'recovery.pelliton')), ['the coast by night']);
    assert.deepEqual(commands, [{ type: 'media-overwritten', value: 'coast.png' }], `save ${times}`);
  }
});

test('a medium that is missing for good is there again when the same file comes in', async () => {
  const { id, path } = await picture('c');
  releaseFiles([...heldFiles().keys()]);
  await rm(path);
  const missing = { message: 'Missing media: Coast. Reimport it before saving.' };
  await assert.rejects(saver.autosave(boardWith(id)), missing);
  // Another picture under the same file name doesn't stand in for the lost one. The same content
  // from a different folder does, under the old id.
  await picture('d', 'another coast');
  await assert.rejects(saver.autosave(boardWith(id)), missing);
  await picture('e');
  await saver.autosave(boardWith(id));
});

test('what was unpacked for a board goes once others have been opened, except what came along to the next', async () => {
  const { id } = await picture('f');
  const file = (chosen = join(profile, 'a.pelliton'));
  await saver.save(boardWith(id), true);
  const open = async () => {
    const opened = await openFile(file);
    return (readBoard((opened!.scene as unknown as { bytes: BoardText }).bytes) as Scene).items[0]!.assetId!;
  };
  // Each opening unpacks the picture anew, under an id and a path of its own.
  const unpacked = [await open(), await open()];
  const [alone, copied] = unpacked.map(pathOf) as [string, string];
  await open();
  // Registers the second unpacked file while the next board is open, as if it had been taken
  // along. It then has to survive longer than the first one, which goes after the next opening.
  await registerFiles([copied], '');
  await open();
  await vi.waitFor(async () => assert.equal(findAsset(unpacked[0]), undefined));
  await assert.rejects(readFile(alone));
  await open();
  assert.equal(await readFile(copied, 'utf8'), 'the coast');
  await open();
  await open();
  await vi.waitFor(() => assert.rejects(readFile(copied)));
  // Clearing away runs beside the opening, so the test waits until three entries are left in the
  // cache.
  await vi.waitFor(async () => assert.equal((await readdir(join(profile, 'media-cache'))).length, 3));
});
