// What the Codex tool asks while it works, and how the user's answer goes back to it: approvals, questions, forms of
// other tool servers, and further permissions.

import { type Fields, fields, isList, isObject } from '../../model/reading.ts';
import { own } from '../../tables/table.ts';

/** How the tool's thread is started. `mcpMode` is what the app's own tools need approval for. */
export function codexPolicy(mode: unknown) {
  if (mode !== 'automatic' && mode !== 'ask') throw new Error('Unknown approval mode.');
  const mcpMode = mode === 'automatic' ? 'approve' : 'writes';
  return { approvalPolicy: 'on-request', approvalsReviewer: 'user', sandbox: 'read-only', mcpMode } as const;
}

/** Comes from the tool, and may hold anything. */
export type CodexRequest = { method: string; params?: unknown };
export type ApprovalKind = 'elicitation' | 'toolInput' | 'input' | 'permissions' | 'codex';

const formMethod = 'mcpServer/elicitation/request';

/** Nothing if the request isn't for the user to decide. */
export function requestKind({ method, params }: CodexRequest): ApprovalKind | undefined {
  if (method === formMethod) return 'elicitation';
  if (isInputRequest(method)) return isToolConfirmation(params) ? 'toolInput' : 'input';
  if (method === 'item/permissions/requestApproval') return 'permissions';
  return method.endsWith('/requestApproval') ? 'codex' : undefined;
}

export const isInputRequest = (method: string): boolean =>
  method === 'tool/requestUserInput' || method === 'item/tool/requestUserInput';

const allowing = /^(accept|allow|approve)( once)?$/i;
const refusing = /^(decline|deny|reject|cancel)$/i;

/** Whether each question can be answered with "allow" and with "refuse": then one click answers them all. */
export function isToolConfirmation(params: unknown): boolean {
  const questions = questionsIn(params);
  return (
    questions.length > 0 && questions.every((question) => choice(question, allowing) && choice(question, refusing))
  );
}

const questionsIn = (params: unknown): Fields[] => records(fields(params)['questions']);
const records = (list: unknown): Fields[] => (isList(list) ? list.filter(isObject) : []);

/** The label of the first option that fits, as the tool spells it. */
const choice = (question: Fields, wanted: RegExp): string | undefined =>
  records(question['options'])
    .map(({ label }) => String(label))
    .find((label) => wanted.test(label));

type Answers = { answers: Record<string, { answers: string[] }> };

export function inputApprovalAnswers(params: unknown, allow: boolean): Answers {
  return answered(params, (question) => {
    const label = choice(question, allow ? allowing : refusing);
    if (!label) throw new Error('The approval choices changed. Please answer the question directly.');
    return label;
  });
}

const answered = (params: unknown, answer: (question: Fields) => string): Answers => ({
  answers: Object.fromEntries(questionsIn(params).map((question) => [question['id'], { answers: [answer(question)] }])),
});

/** What the user decided. The answers are kept by the ids of the questions, or the names of the form's fields. */
export type UserAnswer = { allow?: unknown; answers?: unknown };

/** The reply that the tool waits for. */
export function approvalResult(entry: { kind: ApprovalKind; request: CodexRequest }, answer: UserAnswer): object {
  const params = fields(entry.request.params);
  const allow = Boolean(answer.allow);
  const given = (key: unknown) => own(fields(answer.answers), String(key));
  switch (entry.kind) {
    case 'toolInput':
      return inputApprovalAnswers(params, allow);
    case 'input':
      return answered(params, ({ id }) => String(given(id) ?? ''));
    case 'elicitation':
      if (!allow) return { action: 'decline', content: null };
      return { action: 'accept', content: params['mode'] === 'url' ? null : filledForm(params, given) };
    case 'permissions':
      return { permissions: (allow && params['permissions']) || {}, scope: 'turn' };
    case 'codex':
      return { decision: allow ? 'accept' : 'decline' };
  }
}

/** The fields of the form that have a value, in the types that they ask for. */
function filledForm(params: Fields, given: (name: string) => unknown): Fields {
  const properties = Object.entries(fields(fields(params['requestedSchema'])['properties']));
  const values = properties.map(([name, property]) => {
    const { type, default: standard } = fields(property);
    const value = given(name) ?? standard;
    if (type === 'boolean') return [name, value === true || value === 'true'];
    if (type !== 'number' && type !== 'integer') return [name, value];
    const number = value === undefined || value === '' ? Number.NaN : Number(value);
    return [name, Number.isNaN(number) ? undefined : number];
  });
  return Object.fromEntries(values.filter(([, value]) => value !== undefined));
}

/** Whether `server`, which isn't the app's own, asks by an empty form to let it call one of its tools. */
export function isToolCallForm({ method, params }: CodexRequest, server: string): boolean {
  const { serverName, mode, requestedSchema, _meta: meta } = fields(params);
  const properties = Object.keys(fields(fields(requestedSchema)['properties']));
  return (
    method === formMethod &&
    serverName === server &&
    server !== 'quillfen' &&
    fields(meta)['codex_approval_kind'] === 'mcp_tool_call' &&
    mode === 'form' &&
    properties.length === 0
  );
}

export type CodexAccount = { type?: string; email?: string; name?: string; planType?: string };

/** How the settings name the account that the tool is signed in with. */
export function codexAccountDisplay(account?: CodexAccount | null) {
  if (!account) return { signedIn: false, label: 'Sign-in required' };
  const { type, email, name, planType } = account;
  const connections: Record<string, string> = { apiKey: 'API key connected', amazonBedrock: 'Amazon Bedrock' };
  const label = email || name || connections[type ?? ''] || 'Signed in';
  return { signedIn: true, label, plan: planType ?? null };
}
