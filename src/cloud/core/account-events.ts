// What the signed-in account has to read anew, wherever it happened: one stream in place of a question every few
// seconds. "connected" comes whenever the stream begins (again): whatever may have been missed is read then. "account"
// comes first when somebody else signs in, or nobody is signed in any more.

import { keepHearing, type ServiceEvent } from './events.ts';
import type { Session } from './session.ts';

export type AccountEvents = {
  /** Answers how to stop. */
  hear(listener: (event: ServiceEvent) => void): () => void;
  start(): void;
};

export function accountEvents({
  api,
  accountId,
  onChange,
}: Pick<Session, 'api' | 'accountId' | 'onChange'>): AccountEvents {
  const listeners = new Set<(event: ServiceEvent) => void>();
  const tell = (event: ServiceEvent): void => {
    for (const listener of listeners) listener(event);
  };
  let end = new AbortController();

  async function begin(): Promise<void> {
    end.abort();
    const { signal } = (end = new AbortController());
    await keepHearing(api, 'account', tell, signal);
  }

  return {
    hear(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    start() {
      let member = accountId();
      void member.then((id) => (id ? begin() : undefined));
      onChange(async () => {
        const before = member;
        member = accountId();
        const next = await member;
        // Home asks the service who this is each time it opens.
        if (next === (await before)) return;
        tell({ type: 'account' });
        if (next) void begin();
        else end.abort();
      });
    },
  };
}
