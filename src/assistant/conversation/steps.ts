// What the assistant does, in words for the user: a line for each call of a tool.

import { type Fields, fields, isText } from '../../model/reading.ts';
import { toolRow } from './tool-rows.ts';

/** In characters. */
const longest = 100;

export function stepText(tool: string, args: Fields): string {
  const step = toolRow(tool)?.says ?? tool;
  const { query, plan } = args;
  const { summary } = fields(plan);
  if (isText(summary) && summary.trim()) return summary.slice(0, longest);
  return isText(query) && query.trim() ? `${step} for “${query.slice(0, longest)}”` : step;
}
