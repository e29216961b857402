import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { answerPage } from '../../core/answers.ts';
import type { HostWindow } from '../../platform/host.ts';
import { colorModes, readAppearance } from '../color-modes.ts';
import { setup } from './app-theme.ts';

const light = readAppearance(colorModes.light);
const dark = readAppearance(colorModes.dark);
let folder: string;
let shown: string[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'theme-'));
  shown = [];
  return () => rmSync(folder, { recursive: true });
});

const start = () => setup({ setTheme: async (_, marks) => void shown.push(marks!['colorMode']!) }, folder);
const theme = (...args: unknown[]) => answerPage({ window: {} as HostWindow }, 'app-theme', args);
const file = (): string => readFileSync(join(folder, 'appearance.json'), 'utf8');

test('a chosen appearance shows at once and again after the next start', async () => {
  await start();
  expect(await theme()).toBeNull();
  expect(await theme({ ...dark, name: 'Cool Dark' })).toBe(true);
  expect(file()).toBe(JSON.stringify(dark));
  await start();
  expect(await theme()).toEqual(dark);
  expect(shown).toEqual(['light', 'dark', 'dark']);
});

test('a damaged file counts as the default and stays until something else is chosen', async () => {
  writeFileSync(join(folder, 'appearance.json'), '{');
  await start();
  expect(await theme()).toEqual(light);
  await theme(light);
  expect(file()).toBe('{');
  await theme(dark);
  expect(file()).toBe(JSON.stringify(dark));
});

test('what is no appearance is refused and changes nothing', async () => {
  await start();
  await expect(theme({ ...dark, bg: '#000' })).rejects.toThrow('Invalid appearance.');
  expect(await theme()).toBeNull();
  expect(shown).toEqual(['light']);
});
