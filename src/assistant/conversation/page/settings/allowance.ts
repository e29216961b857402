// What the workspace may spend on the assistant. Its owner says how much, for all or for one member.

import { byId } from '../../../../page/elements.ts';
import { choicesOf, fillSelect } from '../../../../page/inputs.ts';
import type { Allowance, AllowanceChange, Capabilities } from '../../../routes.ts';
import { ask } from '../ask.ts';
import { copyOf } from '../notices.ts';
import { change, state, whenChanged } from '../state.ts';
import { setError } from './error.ts';

/** Amounts are kept in millionths of a dollar. */
const million = 1_000_000;
/**
 * In dollars. `save` takes both ends, so 0 and 20 pass and 20.01 is refused.
 */
const most = 20;

const member = (): HTMLSelectElement => byId<HTMLSelectElement>('allowanceMember');
const amount = (): HTMLInputElement => byId<HTMLInputElement>('allowanceAmount');
const capabilities = (): HTMLSelectElement => byId<HTMLSelectElement>('allowanceCapabilities');

/**
 * The first case that holds decides: an error, then a missing setup, then an owner without a cap.
 * Only after these are amounts worked out, so 1_234_567 used of 5_000_000 reads "Used $1.235 of
 * $5.00".
 */
function usedOf(allowance: Allowance | undefined, error: string | undefined): string {
  if (error) return error;
  if (!allowance?.configured) return 'The review backend connection is not configured.';
  const { unlimited, usedMicrousd, allowanceMicrousd, costNotice } = allowance;
  if (unlimited) return `Owner access has no workspace allowance cap. ${costNotice}`;
  const [used, all] = [(usedMicrousd / million).toFixed(3), (allowanceMicrousd / million).toFixed(2)];
  return `Used $${used} of $${all} USD this month. ${costNotice}`;
}

/**
 * What the fields were last filled from. `choose` and `save` look here and not in the state, so
 * they go by what the user sees.
 */
let shown: Allowance | undefined;

function draw(): void {
  const { allowance, allowanceError, preferences } = state.connection;
  byId('allowanceUsed').textContent = preferences ? usedOf(allowance, allowanceError) : 'Checking…';
  byId('allowanceOwner').hidden = allowance?.owner !== true;
  // What is being entered stays while nothing else is known.
  if (JSON.stringify(allowance) === JSON.stringify(shown)) return;
  // Set before `choose` runs, because `choose` looks up the grant and the settings in it.
  shown = allowance;
  fillSelect(member(), choicesOf(allowance?.members ?? [], 'Workspace pool'), member().value);
  choose();
}

/** Shows what holds for the chosen member, or for all. */
function choose(): void {
  const grant = shown?.grants.find(({ userId }) => userId === member().value);
  // With no member chosen, the settings for all hold. A member without a grant does not fall back
  // to them: the amount shows 0.00 and the capabilities 3.
  const budget = member().value ? grant : shown?.settings;
  amount().value = ((budget?.monthlyMicrousd ?? 0) / million).toFixed(2);
  capabilities().value = String(budget?.capabilities ?? 3);
  byId('removeAllowance').hidden = !grant;
}

async function save(remove: boolean): Promise<void> {
  try {
    const dollars = Number(amount().value);
    // Written as a negation so that NaN is refused, too: every comparison with it is false. An
    // empty field counts as 0 and passes.
    if (!(dollars >= 0 && dollars <= most)) throw new Error(`Enter an allowance between $0 and $${most} USD.`);
    const budget = {
      monthlyMicrousd: Math.round(dollars * million),
      capabilities: Number(capabilities().value) as Capabilities,
    };
    const userId = member().value;
    // A member's grant goes by `userId`, with `remove` to drop it. For all, the revision of the
    // settings on screen goes along instead, or 0 while there are none.
    const whose = userId ? { userId, remove } : { revision: shown?.settings.revision ?? 0 };
    const allowance = await ask('managed-allowance', { ...budget, ...whose } as AllowanceChange);
    // `change` replaces `connection` as a whole, so its other fields are copied over. A differing
    // allowance makes `draw` fill the fields anew.
    change({ connection: { ...state.connection, allowance } });
    setError('Allowance saved.');
  } catch (error) {
    setError(copyOf(error));
  }
}

export function installAllowance(): void {
  fillSelect(
    capabilities(),
    [
      ['3', 'Project assistant and basic text'],
      ['1', 'Basic text only'],
      ['0', 'Disabled'],
    ],
    '3',
  );
  whenChanged(draw);
  // Called directly, since choosing a member changes nothing in the state and `draw` would not
  // run.
  member().addEventListener('change', choose);
  byId('saveAllowance').addEventListener('click', () => void save(false));
  byId('removeAllowance').addEventListener('click', () => void save(true));
}
