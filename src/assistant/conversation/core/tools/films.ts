// The tool that looks at films which the user has attached.

import { demand } from '../../../../model/reading.ts';
import { schema, type Tool, text } from './tool.ts';

export const readVideoFrames: Tool = {
  description:
    'Shows up to five frames of a film that the user has attached, at exact times in seconds. Takes the reference id that stands with the attachment, never a file of the project.',
  inputSchema: schema(
    { referenceId: text, times: { type: 'array', minItems: 1, maxItems: 5, items: { type: 'number', minimum: 0 } } },
    ['referenceId', 'times'],
  ),
  use({ run, args, at }) {
    // The store is optional among the services, so its absence is answered with a sentence that
    // the model can pass on.
    demand(!!at.videoStore, 'Video references are unavailable here.');
    // The owner goes along with the reference id, and the times are handed on as the model gave
    // them.
    return at.videoStore.frames(run.owner, args['referenceId'], args['times']);
  },
};
