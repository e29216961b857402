/*
 * Runs the approval functions through small tables: which kind a request is, what reply goes back
 * for the user's answer, when a form stands for a tool call, and how the mode and the account are
 * worded. The requests are plain objects made by hand, and `question` builds those that offer
 * choices.
 */
import { expect, test } from 'vitest';
import {
  type ApprovalKind,
  approvalResult,
  codexAccountDisplay,
  codexPolicy,
  isToolCallForm,
  requestKind,
} from './approvals.ts';

const question = (id: string, ...labels: string[]) => ({ id, options: labels.map((label) => ({ label })) });

test('a request is known by its method, a confirmation by its options', () => {
  // One click can confirm only where every question has both an allowing and a refusing option.
  // `Yes` and `No` fit neither pattern, so question b turns its whole request into `input`;
  // `options: null` and missing questions end there too.
  const cases: [string, object, ApprovalKind | undefined][] = [
    ['mcpServer/elicitation/request', {}, 'elicitation'],
    ['tool/requestUserInput', { questions: [question('a', 'Allow once', 'Deny')] }, 'toolInput'],
    [
      'item/tool/requestUserInput',
      { questions: [question('a', 'Allow', 'Deny'), question('b', 'Yes', 'No')] },
      'input',
    ],
    ['tool/requestUserInput', { questions: [{ id: 'a', options: null }] }, 'input'],
    ['tool/requestUserInput', {}, 'input'],
    ['item/permissions/requestApproval', {}, 'permissions'],
    ['item/fileChange/requestApproval', {}, 'codex'],
    ['turn/completed', {}, undefined],
  ];
  // The method is passed as a message, so that a failure tells which case it was.
  for (const [method, params, kind] of cases) expect(requestKind({ method, params }), method).toBe(kind);
});

test("the user's answer goes back in the words of the request", () => {
  // The patterns match whole labels, so `No way` is no refusal and `Cancel` is taken instead. The
  // label goes back in its own spelling, as `APPROVE once` shows.
  const confirm = { questions: [question('a', 'No way', 'APPROVE once', 'Cancel'), question('b', 'allow', 'reject')] };
  // With the answers below, `sure` has none and becomes false, `none` is empty and `odd` is no
  // number, so both drop out, and `name` falls back on its default. Plain objects inherit a
  // `constructor`: it must not pass for an answer that nobody gave.
  const properties = {
    sure: { type: 'boolean' },
    count: { type: 'integer' },
    none: { type: 'number' },
    odd: { type: 'number' },
    name: { type: 'string', default: 'Film' },
    constructor: { type: 'string' },
  };
  const form = { mode: 'form', requestedSchema: { properties } };
  const no = { action: 'decline', content: null };
  const cases: [ApprovalKind, object, object, object][] = [
    [
      'toolInput',
      confirm,
      { allow: true },
      { answers: { a: { answers: ['APPROVE once'] }, b: { answers: ['allow'] } } },
    ],
    ['toolInput', confirm, {}, { answers: { a: { answers: ['Cancel'] }, b: { answers: ['reject'] } } }],
    ['input', confirm, { answers: { b: 7 } }, { answers: { a: { answers: [''] }, b: { answers: ['7'] } } }],
    ['elicitation', form, { allow: false }, no],
    ['elicitation', { mode: 'url' }, { allow: true }, { action: 'accept', content: null }],
    [
      'elicitation',
      form,
      { allow: true, answers: { count: '12', none: '', odd: 'many' } },
      { action: 'accept', content: { sure: false, count: 12, name: 'Film' } },
    ],
    ['permissions', { permissions: { net: true } }, { allow: true }, { permissions: { net: true }, scope: 'turn' }],
    ['permissions', { permissions: { net: true } }, { allow: false }, { permissions: {}, scope: 'turn' }],
    ['codex', {}, { allow: true }, { decision: 'accept' }],
  ];
  for (const [kind, params, answer, reply] of cases)
    expect(approvalResult({ kind, request: { method: '', params } }, answer)).toEqual(reply);
  // `Yes` is no allowing label, so there is nothing to send back, and the call throws instead of
  // picking an option.
  const changed = {
    kind: 'toolInput',
    request: { method: '', params: { questions: [question('a', 'Yes')] } },
  } as const;
  expect(() => approvalResult(changed, { allow: true })).toThrow('The approval choices changed.');
});

test('an empty form of another server asks for a call of its tool', () => {
  // There is no `requestedSchema`, which counts as a form without fields.
  const params = { serverName: 'notes', mode: 'form', _meta: { codex_approval_kind: 'mcp_tool_call' } };
  const request = { method: 'mcpServer/elicitation/request', params };
  expect(isToolCallForm(request, 'notes')).toBe(true);
  expect(isToolCallForm(request, 'mail')).toBe(false);
  // The names agree here, yet the app's own server is ruled out.
  expect(isToolCallForm({ ...request, params: { ...params, serverName: 'quillfen' } }, 'quillfen')).toBe(false);
});

test('the mode of approval and the account are told in words', () => {
  expect([codexPolicy('automatic').mcpMode, codexPolicy('ask').mcpMode]).toEqual(['approve', 'writes']);
  expect(() => codexPolicy('never')).toThrow('Unknown approval mode.');
  // The accounts walk down the fallbacks: no account, a known type without a name, a name, and an
  // account that tells nothing.
  const labels = [null, { type: 'apiKey' }, { type: 'chatgpt', name: 'Ana', planType: 'pro' }, {}].map(
    (account) => codexAccountDisplay(account).label,
  );
  expect(labels).toEqual(['Sign-in required', 'API key connected', 'Ana', 'Signed in']);
});
