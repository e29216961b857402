// Signing the application in through the browser. The application starts a pairing and shows its code; the browser
// shows the same code and asks to confirm it; the application, which alone knows the verifier, then gets its token.

import { createHmac, randomBytes, randomInt } from 'node:crypto';
import { isText } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Service } from '../../service/subject.ts';
import { hash, openSession } from './sessions.ts';

const lifetime = 30 * 60 * 1000;
/** Without those that look alike. */
const letters = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';

type Pairing = { id: string; code: string; verifier: string; account: string | null; refused: number };

export function startPairing({ store, now, newId }: Service) {
  const id = newId();
  const verifier = randomBytes(32).toString('base64url');
  const characters = Array.from({ length: 6 }, () => letters[randomInt(letters.length)]).join('');
  const displayCode = `${characters.slice(0, 3)} ${characters.slice(3)}`;
  store.write(() => {
    store.run('DELETE FROM pairings WHERE started_at < ?', now() - lifetime);
    store.run('INSERT INTO pairings VALUES (?, ?, ?, ?, NULL, 0, NULL)', id, displayCode, hash(verifier), now());
  });
  return { id, displayCode, verifier };
}

/** Undefined when it has ended, by its time or because the application has its token. */
export const findPairing = ({ store, now }: Service, id: string): Pairing | undefined =>
  store.get<Pairing>('SELECT * FROM pairings WHERE id = ? AND started_at > ?', id, now() - lifetime);

/** Made of the verifier each time, so that an answer that got lost can be repeated and nothing secret is stored. */
const tokenOf = (pairing: string, verifier: string): string =>
  createHmac('sha256', verifier).update(pairing).digest('base64url');

export function pollPairing(service: Service, { id, verifier }: { id?: unknown; verifier?: unknown }) {
  const pairing = isText(id) && isText(verifier) ? findPairing(service, id) : undefined;
  if (!pairing || pairing.verifier !== hash(verifier as string))
    throw new Refusal(410, 'This sign-in has ended. Start it again.');
  if (pairing.refused) throw new Refusal(403, 'The sign-in was refused in the browser.');
  if (!pairing.account) return {};
  const token = tokenOf(pairing.id, verifier as string);
  const { store } = service;
  store.write(() => {
    if (store.get('SELECT 1 FROM sessions WHERE hash = ?', hash(token))) return;
    openSession(service, pairing.account!, { token });
    store.run('UPDATE pairings SET session = ? WHERE id = ?', hash(token), pairing.id);
  });
  return { token };
}

/** What the user has said to the code in the browser. The first word counts. */
export function settlePairing({ store }: Service, id: string, account: string | null): void {
  store.run(
    'UPDATE pairings SET account = ?, refused = ? WHERE id = ? AND account IS NULL AND refused = 0',
    ...[account, account ? 0 : 1, id],
  );
}
