// What members may ask of the model. They share one monthly amount, but for those whom the owner has given one of their
// own; the owner has no limit.

import { member, workspaceOwner } from '../../cloud/service/guards.ts';
import { people } from '../../cloud/service/members.ts';
import type { Account } from '../../cloud/service/sessions.ts';
import { isolated } from '../../model/isolated.ts';
import { type Fields, isOneOf, isWithin } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import { risen, type Store } from '../../service/store.ts';
import { type Handler, on, type Service } from '../../service/subject.ts';
import { type Allowance, assistantRoutes, type Budget, type CallKind, type Capabilities } from '../routes.ts';
import { modelFor, modelSettings } from './model.ts';

/**
 * The pool is a single row, which the CHECK on its id ensures. It starts with all capabilities but
 * an amount of 0, so the assistant is closed to members until the owner sets one. `budget` in the
 * costs is either 'pool' or an account's ID. The index holds all three columns, so a month can be
 * summed without reading the table.
 */
export const allowanceTables = [
  `CREATE TABLE assistant_pool (
     id INTEGER PRIMARY KEY CHECK (id = 1), monthly INTEGER NOT NULL, capabilities INTEGER NOT NULL, revision INTEGER NOT NULL
   );
   INSERT INTO assistant_pool VALUES (1, 0, 3, 1);
   CREATE TABLE assistant_grants (
     account TEXT PRIMARY KEY REFERENCES accounts, monthly INTEGER NOT NULL, capabilities INTEGER NOT NULL
   ) WITHOUT ROWID;
   CREATE TABLE assistant_costs (budget TEXT NOT NULL, at INTEGER NOT NULL, microusd INTEGER NOT NULL);
   CREATE INDEX assistant_costs_of ON assistant_costs (budget, at, microusd);`,
];

/** What the members without an amount of their own share. */
const pool = 'pool';
/**
 * 20 dollars, as a dollar has 1,000,000 of these units.
 */
const mostMicrousd = 20_000_000;
/**
 * There is no 2: a plain range check would let it through.
 */
const capabilities: readonly Capabilities[] = [0, 1, 3];

/**
 * The row is inserted along with the table and only ever updated here, which is why the result is
 * taken as present.
 */
export const poolOf = (store: Store) =>
  store.get<Budget & { revision: number }>(
    'SELECT monthly AS monthlyMicrousd, capabilities, revision FROM assistant_pool',
  )!;

const grantsIn = (store: Store) =>
  store.all<{ userId: string } & Budget>(
    'SELECT account AS userId, monthly AS monthlyMicrousd, capabilities FROM assistant_grants',
  );

/** In this month. */
export function spent({ store, now }: Pick<Service, 'store' | 'now'>, budget = pool): number {
  const today = new Date(now());
  // The month begins at midnight in the time zone of the server. Nothing is reset then: older
  // costs stay in the table and merely drop out of the sum.
  const start = new Date(today.getFullYear(), today.getMonth()).getTime();
  return store.get<{ sum: number }>(
    'SELECT COALESCE(SUM(microusd), 0) AS sum FROM assistant_costs WHERE budget = ? AND at >= ?',
    ...[budget, start],
  )!.sum;
}

/** Whose amount pays for what an account asks. */
export const budgetOf = ({ store }: Pick<Service, 'store'>, { id, role }: Account): string =>
  role === 'owner' || store.get('SELECT 1 FROM assistant_grants WHERE account = ?', id) ? id : pool;

/**
 * The budget is chosen at the moment of paying. If a member has used 300 of the pool and then gets
 * an amount of their own, those 300 stay with the pool. Rounding keeps the sums in whole units.
 */
export const pay = (service: Service, account: Account, microusd: number): void =>
  void service.store.run(
    'INSERT INTO assistant_costs VALUES (?, ?, ?)',
    ...[budgetOf(service, account), service.now(), Math.round(microusd)],
  );

/**
 * Relies on people() listing the owner first.
 */
export const ownerName = (store: Store): string => people(store)[0]!.name;

const missingModel = (store: Store, { role }: Account): string =>
  `No model is set up yet. ${role === 'owner' ? 'Enter one in Home, under Assistant.' : `${isolated(ownerName(store))} can enter one.`}`;

const notOpened = (store: Store): string => `${isolated(ownerName(store))} hasn’t opened the assistant to you.`;
/**
 * Either one being 0 closes the assistant: an amount without capabilities, or capabilities without
 * an amount.
 */
const isOff = ({ monthlyMicrousd, capabilities }: Budget): boolean => !capabilities || !monthlyMicrousd;

export function allowanceOf(service: Service, account: Account): Allowance {
  const { store } = service;
  const owner = account.role === 'owner';
  const model = modelSettings(service);
  // The owner gets all grants, a member at most their own. So for a member the first entry, if
  // there is one, is the right budget.
  const grants = grantsIn(store).filter(({ userId }) => owner || userId === account.id);
  const settings = poolOf(store);
  const used = spent(service, budgetOf(service, account));
  // The owner has to be left out, because their first grant belongs to somebody else.
  const budget = (!owner && grants[0]) || settings;
  const { monthlyMicrousd } = budget;
  // An amount of 0 would divide by zero, and overspending would go below 0. With 20,000,000
  // allowed and 5,000,000 used, 0.75 is left and shown as 75 percent.
  const left = monthlyMicrousd ? Math.max(0, 1 - used / monthlyMicrousd) : 0;
  // `missing` appears only if there is something to tell: no model at all, or for a member a
  // budget that is off. A used-up budget doesn't set it; that shows in remainingPercent.
  return {
    owner,
    kestleAccess: !account.isTest,
    configured: !!model,
    ...(model ? !owner && isOff(budget) && { missing: notOpened(store) } : { missing: missingModel(store, account) }),
    unlimited: owner,
    remainingPercent: owner ? 100 : Math.round(left * 100),
    usedMicrousd: used,
    allowanceMicrousd: monthlyMicrousd,
    costNotice: model ? costNotice(model) : '',
    members: owner ? people(store).flatMap(({ id, name, role }) => (role === 'owner' ? [] : { id, name })) : [],
    grants,
    settings,
  };
}

function costNotice(model: NonNullable<ReturnType<typeof modelSettings>>): string {
  // One price above 0, for reading or writing in any kind of call, is enough.
  const hasPrices = Object.values(model.kinds).some(({ read, written }) => read || written);
  return `${modelFor(model, 'main')} answers, and ${hasPrices ? 'its use is counted by the prices entered for it' : 'without prices its use counts as $0'}.`;
}

/**
 * Asks whether the account may use the assistant at all, with the most basic obstacle told first.
 * A used-up allowance passes here; requireAllowance is what refuses it.
 */
export function requireAccess(service: Service, account: Account): void {
  if (account.isTest) throw new Refusal(403, 'Test users can’t ask the assistant.');
  if (!modelSettings(service)) throw new Refusal(503, missingModel(service.store, account));
  grantOf(service, account, budgetOf(service, account));
}

/** What the owner allows, whether it is used up or not. */
function grantOf({ store }: Service, account: Account, budget: string): Budget {
  // For 'pool' no grant matches, so the shared budget is taken. The owner gets that one as well,
  // but is never refused for it.
  const grant = grantsIn(store).find(({ userId }) => userId === budget) ?? poolOf(store);
  if (account.role !== 'owner' && isOff(grant)) throw new Refusal(403, notOpened(store));
  return grant;
}

/** `due` is what this call and those under way will cost at the very least, in millionths of a dollar. */
export function requireAllowance(service: Service, account: Account, kind: CallKind, due: number): void {
  // Must come first, since the limits below would otherwise hold for the owner too.
  if (account.role === 'owner') return;
  const budget = budgetOf(service, account);
  const { monthlyMicrousd, capabilities } = grantOf(service, account, budget);
  if (capabilities === 1 && kind !== 'basic')
    throw new Refusal(403, 'You can ask for text, but not for work on the board.');
  const used = spent(service, budget);
  // The first comparison refuses a call with nothing due once the amount is reached exactly. Of
  // 1000 with 900 used, 100 due still passes and 101 doesn't.
  if (used >= monthlyMicrousd || used + due > monthlyMicrousd)
    throw new Refusal(429, 'The allowance for this month is used up.');
}

export function readBudget({ monthlyMicrousd, capabilities: may }: Fields): Budget {
  // Capabilities outside the list get the same sentence as a wrong amount. The bounds themselves
  // are allowed, and 0 closes the assistant.
  if (!Number.isInteger(monthlyMicrousd) || !isWithin(monthlyMicrousd, 0, mostMicrousd) || !isOneOf(may, capabilities))
    throw new Refusal(400, 'Enter an allowance between $0 and $20 USD.');
  return { monthlyMicrousd, capabilities: may };
}

/** Refuses when somebody has changed it since `revision`. */
export function setPool({ store, now }: Service, budget: Budget, revision: unknown): void {
  // The revision is compared and raised within one write. It has to be the same number, so a
  // missing one or one sent as text is refused as well.
  store.write(() => {
    const known = poolOf(store).revision;
    if (revision !== known) throw new Refusal(409, 'The allowance has been changed meanwhile. Look at it again.');
    store.run(
      'UPDATE assistant_pool SET monthly = ?, capabilities = ?, revision = ?',
      ...[budget.monthlyMicrousd, budget.capabilities, risen(known, now())],
    );
  });
}

export const allowanceHandlers = (service: Service): Handler[] => [
  on(assistantRoutes.status, member, ({ account }) => allowanceOf(service, account)),

  on(assistantRoutes.allow, workspaceOwner, async ({ account, body }) => {
    const { store } = service;
    const sent: Fields = await body();
    const { userId, remove, revision } = sent;
    // Without a userId the change is for the shared amount and needs the current revision. A
    // change for one member has no such check, so the last one wins.
    if (userId === undefined) setPool(service, readBudget(sent), revision);
    else {
      // The owner is left out, so no grant can be stored for them here.
      const who = people(store).find(({ id, role }) => id === userId && role !== 'owner');
      if (!who) throw new Refusal(404, 'Nobody in this workspace has this name.');
      // From now on the member's costs go to the pool. What they spent before stays under their
      // own ID and counts again if they get a grant in the same month.
      if (remove === true) store.run('DELETE FROM assistant_grants WHERE account = ?', who.id);
      else {
        const { monthlyMicrousd, capabilities } = readBudget(sent);
        store.run('INSERT OR REPLACE INTO assistant_grants VALUES (?, ?, ?)', who.id, monthlyMicrousd, capabilities);
      }
    }
    // Answers with the new state, including the raised revision that the next change to the shared
    // amount has to send.
    return allowanceOf(service, account);
  }),
];
