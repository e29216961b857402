// Formulas that name no field, and calculations that end in themselves, over all tables of a board. An old one never
// blocks an unrelated edit.

import { pathOf } from '../../model/isolated.ts';
import type { TableSchema } from '../changes/catalog.ts';
import { linkReadingTypes } from '../field-types.ts';
import type { Column } from '../table.ts';
import { parseFormula } from './formula.ts';

export type CalculationIssue =
  | { tableId: string; columnId: string; message: string; missing?: string }
  /** The fields around the circle as "<table id>:<column id>", the first one again at the end. */
  | { message: string; path: string[] };

/** Whatever else is called otherwise meanwhile, the same issue has the same text. */
export const issueKey = (issue: CalculationIssue): string =>
  'path' in issue
    ? [...new Set(issue.path)].sort().join()
    : [issue.tableId, issue.columnId, issue.missing ?? issue.message].join();

type Node = { name: string; reads: string[] };

export function calculationIssues(tables: readonly TableSchema[]): CalculationIssue[] {
  const issues: CalculationIssue[] = [];
  const nodes = new Map<string, Node>();
  for (const table of tables)
    for (const column of table.columns) {
      const name = pathOf(table.name, column.name);
      const report: Report = (message, missing) =>
        issues.push({
          ...{ tableId: table.id!, columnId: column.id, message: `${name}.formula: ${message}` },
          ...(missing !== undefined && { missing }),
        });
      const reads = column.type === 'formula' ? fieldsRead(table, column, report) : linkReads(table, column);
      nodes.set(`${table.id}:${column.id}`, { name, reads });
    }
  return [...issues, ...circles(nodes)];
}

type Report = (message: string, missing?: string) => void;

/** The fields of the same table that a formula names. */
function fieldsRead(table: TableSchema, { formula }: Column, report: Report): string[] {
  let refs: readonly string[];
  try {
    ({ refs } = parseFormula(formula));
  } catch (error) {
    report((error as Error).message);
    return [];
  }
  return refs.flatMap((ref) => {
    const named = table.columns.filter(({ name }) => name === ref);
    if (named.length === 1) return `${table.id}:${named[0]!.id}`;
    const available = table.columns.map(({ name }) => name).join(', ');
    report(
      `Unknown or ambiguous field {${ref}}. Available: ${available}. Range values use DURATION({When}, "hours"), not {When.start}.`,
      ref,
    );
    return [];
  });
}

/** What a lookup, rollup or count reads: its link, the field behind it and the link that leads back here. */
function linkReads(table: TableSchema, column: Column): string[] {
  const { type, linkColumn, lookupColumn, sourceTable, sourceLinkColumn } = column;
  if (!linkReadingTypes.has(type)) return [];
  const link = table.columns.find(({ id }) => id === linkColumn);
  const target = link?.targetBoard
    ? `${link.targetBoard}:${link.targetTable ?? ''}`
    : sourceTable || link?.targetTable || table.id;
  const reads: string[] = [];
  if (link) reads.push(`${table.id}:${link.id}`);
  if (lookupColumn) reads.push(`${target}:${lookupColumn}`);
  if (sourceTable && sourceLinkColumn) reads.push(`${sourceTable}:${sourceLinkColumn}`);
  return reads;
}

function circles(nodes: ReadonlyMap<string, Node>): CalculationIssue[] {
  const issues: CalculationIssue[] = [];
  const finished = new Set<string>();
  const path: string[] = [];
  const walk = (key: string) => {
    const node = nodes.get(key);
    if (!node || finished.has(key)) return;
    const start = path.indexOf(key);
    if (start >= 0) {
      const circle = [...path.slice(start), key];
      const names = circle.map((key) => nodes.get(key)!.name).join(' → ');
      issues.push({
        message: `Circular calculation: ${names}. Change one of these field references.`,
        path: circle,
      });
      return;
    }
    path.push(key);
    for (const read of node.reads) walk(read);
    path.pop();
    finished.add(key);
  };
  for (const key of nodes.keys()) walk(key);
  return issues;
}
