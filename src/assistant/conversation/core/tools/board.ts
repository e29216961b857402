// Tools that look at the open board and change it.

import { demand, fields } from '../../../../model/reading.ts';
import { boardQueryTool, queryBoard, sampledContext } from '../../../board-query.ts';
import { capabilities } from '../../../capabilities.ts';
import { type Inspected, valueIn } from '../../../native.ts';
import { isTransfer } from '../../../plan/actions.ts';
import type { Plan } from '../../../plan/plan.ts';
import { planSchema } from '../../../plan/schema.ts';
import { validatePlan } from '../../../plan/validation.ts';
import { knownOf } from '../seen.ts';
import { schema, type Tool, type ToolCall } from './tool.ts';

export const inspectBoard: Tool = {
  description:
    'The identity of the open board, its selection, the numbers of its objects, a first sample of them, and its table. Page through all objects with query_board. It changes nothing.',
  inputSchema: schema({}),
  // Key, revision and sample are taken from one inspection, so the revision that the model is
  // given belongs to the very objects in the sample.
  async use({ run, at }) {
    const { boardKey, revision, data } = await at.inspect(run);
    return { boardKey, revision, ...sampledContext(data) };
  },
};

export const queryBoardTool: Tool = {
  description: boardQueryTool.description,
  inputSchema: boardQueryTool.parameters,
  // Asks for an inspection with each call instead of keeping one, so pages of the same query may
  // show different states when somebody edits the board in between.
  use: async ({ run, args, at }) => queryBoard((await at.inspect(run)).data, args),
};

export const appCapabilities: Tool = {
  description:
    'The native actions with their arguments, and everything that the app supports. The tools act with the permissions and the Undo of manual editing.',
  inputSchema: schema({}),
  // The look is limited to the tables, since nothing else of the board is asked for here to
  // describe the capabilities.
  use: async ({ run, at }) => capabilities((await at.inspect(run, { only: 'tables' })).data),
};

const { actions } = planSchema.properties;
const { kind } = actions.items.properties;
/**
 * Each level is spread into a new object down to the list of kinds, so the shared planSchema keeps
 * its transfers while this tool offers the model a narrower list.
 */
const editSchema = {
  ...planSchema,
  properties: {
    ...planSchema.properties,
    actions: {
      ...actions,
      items: {
        ...actions.items,
        properties: {
          ...actions.items.properties,
          // Transfers have tools of their own, which ask for what they need.
          kind: { ...kind, enum: kind.enum.filter((kind) => !isTransfer({ kind })) },
        },
      },
    },
  },
};

export const editBoard: Tool = {
  description:
    'Carries out a plan on the open board at once. Inspect the targets first. A plan is a batch to execute, not something that the user reviews: put operations that can’t share a plan into separate calls. Several equal things belong into one plan: a call that repeats another makes nothing. Never create a widget unless the user explicitly asks for one.',
  inputSchema: schema({ plan: editSchema }, ['plan']),
  // The schema only tells the model what to send. The arguments are therefore validated here, and
  // transfers are refused once more, before a plan can reach the board.
  plan({ args }) {
    const plan = validatePlan(args['plan']);
    demand(
      !plan.actions.some(isTransfer),
      'Use import_sources or upload_dropbox for transfers. import_sources requires the requested file-type policy.',
    );
    return plan;
  },
  // The plan is made anew from the same call, so the checks in it hold for execution, too. A
  // refusal throws here before carryOut has asked the board for anything.
  use: (call) => carryOut(call, editBoard.plan!(call)),
};

/** Whoever writes or drags isn't disturbed, however long that takes: he can stop the request meanwhile. */
async function whenFree({ run, at }: Pick<ToolCall, 'run' | 'at'>): Promise<Inspected> {
  // The loop has no pause of its own: 600 tries in half an hour mean that each inspection takes
  // about 3 seconds to give up.
  for (let tries = 1; ; tries++)
    try {
      // The await has to stay: a promise returned without it would reject outside this try, and
      // nothing would be tried again.
      return await at.inspect(run, { only: 'name', whenFree: true });
    } catch (error) {
      // Only HANDS_ON leads to another try. Any other error goes to the caller at once, and so
      // does HANDS_ON itself at the 600th try.
      if (fields(error)['code'] !== 'HANDS_ON' || tries === mostTries) throw error;
      run.controller.signal.throwIfAborted();
    }
}
/** Half an hour. */
const mostTries = 600;

/** Has the board carry the plan out. Answers its receipt. */
export async function carryOut({ run, at }: ToolCall, plan: Plan, callId = run.callId!) {
  // The key is read once nobody is busy on the board, and goes along with the plan, so that the
  // call names the board that was open at that moment.
  const { boardKey } = await whenFree({ run, at });
  const { signal } = run.controller;
  if (plan.actions.some(isTransfer)) signal.addEventListener('abort', at.stopTransfer);
  try {
    return valueIn(await at.native(run.id, boardKey, 'execute', { callId, plan, known: knownOf(run, plan) }));
  } finally {
    // Runs whether the plan succeeded or failed, so that a later abort of the same run doesn't
    // stop a transfer that isn't its own. For a plan without transfers there is nothing to remove,
    // which does no harm.
    signal.removeEventListener('abort', at.stopTransfer);
  }
}

export const captureBoard: Tool = {
  description: 'A picture of the visible board window, to check a layout or an edit.',
  inputSchema: schema({}),
  async use({ run, at }) {
    // The answer is dropped. The call counts because a board that can't be inspected ends the tool
    // here, before a picture is taken.
    await at.inspect(run, { only: 'name' });
    return at.screenshot();
  },
};
