/*
 * Turns a table's fields into a template and puts them into a blank table, checking what becomes
 * of the links. The tables and one template, made while shots and crew were both on the board, are
 * built once and shared by the tests; the catalog that each test passes decides which targets can
 * still be found.
 */
import { expect, test } from 'vitest';
import type { Column, Table } from '../table.ts';
import { tableCatalog } from './catalog.ts';
import type { Catalog } from './requests.ts';
import { addTemplate, templateSchema } from './templates.ts';

const table = (id: string, ...columns: Column[]): Table & { id: string } => ({ id, name: id, columns, rows: [] });
const catalogOf = (...tables: (Table & { id: string })[]): Catalog => ({
  ...({ revision: 0, me: 'ada', access: 'owner', members: [] } as const),
  tables: tables.map((each) => tableCatalog(each)),
});

const crew = table('crew', { id: 'who', name: 'Who', type: 'text' });
const shots = table(
  'shots',
  { id: 'shot', name: 'Shot', type: 'text' },
  { id: 'self', name: 'Follows', type: 'record', targetTable: 'shots' },
  { id: 'before', name: 'Before', type: 'lookup', linkColumn: 'self', lookupColumn: 'shot' },
  { id: 'crew', name: 'Crew', type: 'record', targetTable: 'crew' },
);
const { library, template } = addTemplate([], shots, ' Plan ', catalogOf(shots, crew));
const blank = table('next', { id: 'name', name: 'Name', type: 'text' });

test('the same setup is kept once, another one needs another name', () => {
  // The name was trimmed when it was stored, so 'Plan' meets ' Plan '. Beyond the name only the
  // fields are compared, so a catalog without crew makes no difference.
  expect(addTemplate(library, shots, 'Plan', catalogOf(shots))).toEqual({ library, template });
  expect(() => addTemplate(library, crew, 'Plan', catalogOf(shots))).toThrow('already exists with another definition');
});

test('links to the table itself go to the new one, whose first field keeps its id', () => {
  const made = templateSchema(template, blank, catalogOf(shots, crew, blank));
  // The link self now leads to next, whose first field keeps the id name, so a lookup of shot
  // through that link has to become a lookup of name.
  expect(made.columns).toMatchObject([
    { id: 'name', name: 'Shot' },
    { targetTable: 'next' },
    { lookupColumn: 'name' },
    { targetTable: 'crew' },
  ]);
});

test('a table that is gone needs another in its place', () => {
  const catalog = catalogOf(blank);
  expect(() => templateSchema(template, blank, catalog)).toThrow(/^Template target crew is unavailable/);
  const made = templateSchema(template, blank, catalog, { tables: { crew: 'next' } });
  expect(made.columns[3]).toMatchObject({ targetTable: 'next' });
});
