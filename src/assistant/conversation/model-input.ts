// What is sent to a model, in the form of its provider: messages, calls of tools and what these answered. It may hold
// what the provider alone understands, and it isn't ours to refuse.

import { type Fields, fields, isList, isText } from '../../model/reading.ts';

export type ModelInput = readonly Fields[];

export type InputPart =
  | { readonly type: 'input_text'; readonly text: string }
  | { readonly type: 'input_image' /** A data URL. */; readonly image_url: string };

/** The output of a call. It has no parts if it is plain text. */
export type Output = { readonly item: Fields; readonly callId: string; readonly parts: readonly InputPart[] };

export function readOutput(item: Fields): Output | undefined {
  const { type, call_id: callId, output } = fields(item);
  if (type !== 'function_call_output' || !isText(callId)) return undefined;
  return { item, callId, parts: isList(output) ? (output as readonly InputPart[]) : [] };
}

/** The input with other items for some outputs; the given list itself if `replace` leaves them all. */
export function withOutputs(
  input: ModelInput,
  replace: (output: Output, at: number) => Fields | undefined,
): ModelInput {
  const next = input.map((item, at) => {
    const output = readOutput(item);
    return (output && replace(output, at)) ?? item;
  });
  return next.every((item, at) => item === input[at]) ? input : next;
}

export const imagesIn = (parts: readonly InputPart[]): string[] =>
  parts.flatMap((part) => (fields(part)['type'] === 'input_image' ? [String(fields(part)['image_url'])] : []));
