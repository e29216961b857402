// Workers of the page. The policy of our pages lets nothing but this start one.

let policy: { createScriptURL(address: string): unknown } | undefined;

/** Starts a module of the application's own, by its address within the page's folder. */
export function startWorker(address: string): Worker {
  // Guests of a review may have a browser without such policies.
  if (!('trustedTypes' in globalThis)) return new Worker(address, { type: 'module' });
  policy ??= trustedTypes.createPolicy('worker', {
    createScriptURL(path) {
      const url = new URL(path, location.href);
      if (url.origin !== location.origin) throw new TypeError('A worker comes from the application itself.');
      return url.href;
    },
  });
  return new Worker(policy.createScriptURL(address) as string, { type: 'module' });
}

declare const trustedTypes: {
  createPolicy(
    name: string,
    rules: { createScriptURL(address: string): string },
  ): { createScriptURL(address: string): unknown };
};
