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

export function accountEvents({ api, token, onChange }: Pick<Session, 'api' | 'token' | 'onChange'>): AccountEvents {
  const listeners = new Set<(event: ServiceEvent) => void>();
  const tell = (event: ServiceEvent): void => {
    for (const listener of listeners) listener(event);
  };
  let end = new AbortController();

  async function begin(): Promise<void> {
    end.abort();
    const { signal } = (end = new AbortController());
    if (await token()) await keepHearing(api, 'account', tell, signal);
  }

  return {
    hear(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    start() {
      onChange(() => {
        tell({ type: 'account' });
        void begin();
      });
      void begin();
    },
  };
}
