// What has been done is never done again, and never lost: a repeated call is answered from the receipt of the first,
// and what a model need not see any more is told by a note that leads back to the receipt.

import { type Fields, fields, isObject, isText, readJson } from '../../model/reading.ts';
import {
  type Conversation,
  type FinishedJob,
  isFinished,
  type Job,
  jobOf,
  type ResultPart,
} from '../conversation/conversation.ts';
import { imagesIn, type ModelInput, type Output, readOutput, withOutputs } from '../conversation/model-input.ts';
import { toolRow } from '../conversation/tool-rows.ts';
import { fingerprint, sha256 } from './fingerprint.ts';

/** The last part of a repeated result: which call it answers, and which one was carried out. */
type Marker = { jobId: string; status: 'completed' | 'failed'; replayedFrom?: unknown };

/** Records that the call `id` repeated the job `source`, and was answered with its result. */
export function registerReplay(conversation: Conversation, source: Job, id: string, requestId: string): Job {
  const { recovered: _, ...job } = source;
  const root = source.replayedFrom ?? source.id;
  const content = (source.result?.content ?? []).filter((part) => readMarker(part)?.jobId !== source.id);
  const marker: ResultPart = {
    type: 'text',
    text: JSON.stringify({ jobId: id, status: source.status, replayedFrom: root }),
  };
  const now = Date.now();
  const replay: Job = { ...job, id, requestId, replayedFrom: root, started: now, finished: now };
  replay.result = { ...source.result, content: [...content, marker] };
  conversation.jobs ??= {};
  conversation.jobs[id] = replay;
  return replay;
}

function readMarker(part: unknown): Marker | undefined {
  const { type, text } = fields(part);
  if ((type !== 'text' && type !== 'input_text') || !isText(text)) return undefined;
  const marker = readJson(text);
  if (!isObject(marker)) return undefined;
  const { jobId, status, replayedFrom, ...others } = marker;
  if (!isText(jobId) || (status !== 'completed' && status !== 'failed')) return undefined;
  return Object.keys(others).length === 0 ? { jobId, status, replayedFrom } : undefined;
}

/**
 * Gives an output without a receipt one of its own, if it says whose result it repeats and that checks out: such
 * an output came back under another call's id.
 */
export function repairAliases(input: ModelInput, conversation: Conversation): ModelInput {
  return withOutputs(input, (output) => {
    const { item, callId, parts } = output;
    if (jobOf(conversation, callId)) return undefined;
    const marker = readMarker(parts.at(-1));
    const source = marker && jobOf(conversation, marker.jobId);
    if (!isFinished(source) || source.status !== marker?.status) return undefined;
    const call = input.find((item) => item['type'] === 'function_call' && item['call_id'] === callId);
    if (!call || !isRepeated(source, call, output)) return undefined;
    const replay = registerReplay(conversation, source, callId, source.requestId);
    replay.recovered = true;
    const { text } = replay.result!.content.at(-1) as { text: string };
    return { ...item, output: [...parts.slice(0, -1), { type: 'input_text', text }] };
  });
}

function isRepeated(source: FinishedJob, call: Fields, { parts }: Output): boolean {
  const args = readJson(call['arguments']);
  if (args === undefined || call['name'] !== source.name) return false;
  if (source.signature !== fingerprint(source.name, args) && source.fingerprint !== sha256(JSON.stringify(args)))
    return false;
  if (toolRow(source.name)?.kept !== 'picture') return true;
  const images = source.result.content.flatMap((part) =>
    part.type === 'image' ? [`data:${part.mimeType};base64,${part.data}`] : [],
  );
  return JSON.stringify(images) === JSON.stringify(imagesIn(parts));
}

/** The receipt of a picture of the board that the output shows. */
function captureOf({ callId, parts }: Output, conversation: Conversation): Job | undefined {
  const job = jobOf(conversation, callId);
  const isCapture = isFinished(job) && toolRow(job.name)?.kept === 'picture' && job.status === 'completed';
  return isCapture && imagesIn(parts).length > 0 ? job : undefined;
}

/** Of equal pictures of one board only the last one stays. */
export function deduplicateCaptures(input: ModelInput, conversation: Conversation): ModelInput {
  const last = new Map<string, number>();
  const keys = input.map((item, at) => {
    const output = readOutput(item);
    const job = output && captureOf(output, conversation);
    if (!job) return undefined;
    const key = `${job.boardKey} ${sha256(JSON.stringify(imagesIn(output.parts)))}`;
    last.set(key, at);
    return key;
  });
  return withOutputs(input, ({ item, callId }, at) => {
    const key = keys[at];
    return key !== undefined && last.get(key) !== at ? archived(item, jobOf(conversation, callId)!) : undefined;
  });
}

/** Pictures that were taken before the last change of their board go. */
export function archiveSupersededCaptures(input: ModelInput, conversation: Conversation): ModelInput {
  const places = new Map<string, number>();
  const changes = new Map<string, { job: Job; at: number }>();
  input.forEach((item, at) => {
    const output = readOutput(item);
    if (!output) return;
    places.set(output.callId, at);
    const job = jobOf(conversation, output.callId);
    if (isFinished(job) && toolRow(job.name)?.kept === 'change' && job.status === 'completed' && !job.replayedFrom)
      changes.set(job.boardKey, { job, at });
  });
  return withOutputs(input, (output) => {
    const job = captureOf(output, conversation);
    const change = job && changes.get(job.boardKey);
    if (!change) return undefined;
    // A repeated picture is as old as the first.
    const source = (job.replayedFrom && jobOf(conversation, job.replayedFrom)) || job;
    const place = places.get(source.id);
    const isOlder = place === undefined ? finishedBefore(source, change.job) : place < change.at;
    return isOlder ? archived(output.item, job) : undefined;
  });
}

const finishedBefore = (a: Job, b: Job) => (a.finished ?? Number.NaN) < (b.finished ?? Number.NaN);

/** The output's item with a note in place of what the tool answered. */
export function archived(item: Fields, { id, name, status, boardKey }: Job): Fields {
  const note = { archivedToolReceipt: { jobId: id, name, status, boardKey }, notice: archiveNotice };
  return { ...item, output: [{ type: 'input_text', text: JSON.stringify(note) }] };
}
const archiveNotice =
  'The exact result stays in the durable receipt of this job: inspect_job with this job id brings it back. Never repeat completed changes. read_conversation has the full requirements of the conversation.';
