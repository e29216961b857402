// Keeps what is sent to a model within a size that it can read: pictures and results that it no longer needs are told
// by notes. What the user said, what the model called and the newest results always stay.

import { jsonBytes } from '../../tables/validation/sizes.ts';
import { type Conversation, isFinished, jobOf, type ResultPart } from '../conversation/conversation.ts';
import { type ModelInput, readOutput, withOutputs } from '../conversation/model-input.ts';
import { boardSnapshotLine, isCacheMessage, taskRecordLine } from '../conversation/task-record.ts';
import { toolRow } from '../conversation/tool-rows.ts';
import { toolResult } from './model-context.ts';
import { archived, archiveSupersededCaptures, deduplicateCaptures, repairAliases } from './receipts.ts';

/** Over `trigger` bytes of JSON the input is cut to `target`, but for its last `keep` results. */
export type Bounds = { trigger?: number; target?: number; keep?: number };

export function boundToolResults(
  input: ModelInput,
  conversation: Conversation,
  { trigger = 200_000, target = 140_000, keep = 2 }: Bounds = {},
): ModelInput {
  const repaired = repairAliases(withoutJobImages(input, conversation), conversation);
  const seen = archiveSupersededCaptures(deduplicateCaptures(repaired, conversation), conversation);
  if (jsonBytes(seen) <= trigger) return seen;
  const latest = [taskRecordLine, boardSnapshotLine].map((line) => seen.findLast((item) => isCacheMessage(item, line)));
  const lean = seen.filter(
    (item) =>
      latest.includes(item) || !(isCacheMessage(item, taskRecordLine) || isCacheMessage(item, boardSnapshotLine)),
  );
  const finished = lean.flatMap((item) => {
    const output = readOutput(item);
    const job = output && jobOf(conversation, output.callId);
    return isFinished(job) ? [{ item, job }] : [];
  });
  let size = jsonBytes(lean);
  const notes = new Map<unknown, ReturnType<typeof archived>>();
  for (const { item, job } of finished.slice(0, Math.max(0, finished.length - keep))) {
    if (size <= target) break;
    const note = archived(item, job);
    const saved = jsonBytes(item) - jsonBytes(note);
    if (saved <= 0) continue;
    notes.set(item, note);
    size -= saved;
  }
  return lean.map((item) => notes.get(item) ?? item);
}

/** Saved jobs that the model looked into, as it would see them today. */
const withoutJobImages = (input: ModelInput, conversation: Conversation): ModelInput =>
  withOutputs(input, ({ item, callId, parts }) => {
    const job = jobOf(conversation, callId);
    if (!job || toolRow(job.name)?.kept !== 'job') return undefined;
    const result = {
      content: parts.map((part) => (part.type === 'input_text' ? { ...part, type: 'text' } : part) as ResultPart),
      isError: job.result?.isError,
    };
    const next = toolResult(job.name, {}, result);
    if (next === result) return undefined;
    return {
      ...item,
      output: next.content.map((part) => (part.type === 'text' ? { ...part, type: 'input_text' } : part)),
    };
  });
