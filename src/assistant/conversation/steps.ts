// What the assistant does, in words for the user: a line for each call of a tool.

import { type Fields, fields, isText } from '../../model/reading.ts';
import { startOf } from '../../model/start-of.ts';
import { toolRow } from './tool-rows.ts';

/** In characters. */
const longest = 100;

export function stepText(tool: string, args: Fields): string {
  const step = toolRow(tool)?.says ?? tool;
  const { query, plan } = args;
  const { summary } = fields(plan);
  if (isText(summary) && summary.trim()) return startOf(summary, longest);
  return isText(query) && query.trim() ? `${step} for “${startOf(query, longest)}”` : step;
}
