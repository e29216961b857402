// How the application reaches other computers: directly, or through the proxy that the environment names or, where that
// is silent, the settings of the desktop.

import { type Proxies, proxiesIn, proxyFor, wayOut } from '../service/proxies.ts';
import { desktop } from './desktop-proxies.ts';
import { runProgram } from './program.ts';
import type { ProxyScript } from './proxy-script.ts';

export { throughTunnel } from '../service/proxies.ts';

/** No proxy leads to what names the proxies. */
const direct = globalThis.fetch;

export const network = wayOut(
  async (url) => {
    const { script, ...found } = await proxies();
    return script ? script(url) : proxyFor(url, found);
  },
  () => (readAt = 0),
);

/** Has a browser of its own use the proxy that the environment names. That of the desktop it finds by itself. */
export function browserWishes(): string[] {
  const { http, https, except } = proxiesIn(process.env);
  const servers = Object.entries({ http, https }).flatMap(([kind, proxy]) => (proxy ? `${kind}=${proxy.origin}` : []));
  return servers.length ? [`--proxy-server=${servers.join(';')}`, `--proxy-bypass-list=${except.join(';')}`] : [];
}

/** For programs that look at their environment alone. */
export async function proxyEnvironment(): Promise<NodeJS.ProcessEnv> {
  const { except } = await proxies();
  const [http, https] = await Promise.all(
    ['http', 'https'].map((kind) => network.proxy(new URL(`${kind}://example.com`))),
  );
  if (!http && !https) return {};
  // Most know no asterisk.
  const names = except.map((each) => each.replace(/^\*\./, '.'));
  return {
    ...(http && { http_proxy: http.href }),
    ...(https && { https_proxy: https.href }),
    no_proxy: ['localhost', '127.0.0.1', '::1', ...names].join(),
  };
}

type Settings = Proxies & { readonly script?: ProxyScript | undefined };

/** Of the desktop. The settings are read anew after a minute, and as soon as a request has failed. */
let known: Promise<Settings> = Promise.resolve({ except: [] });
let readAt = 0;

function proxies(): Promise<Settings> {
  const named = proxiesIn(process.env);
  if (named.http || named.https) return Promise.resolve(named);
  if (Date.now() > readAt + 60_000) {
    readAt = Date.now();
    known = ofDesktop(known);
  }
  return known.then(({ except, ...found }) => ({ ...found, except: [...except, ...named.except] }));
}

/** `last` is what was known before. A busy computer may not answer in time, and one without a desktop never does. */
async function ofDesktop(last: Promise<Settings>): Promise<Settings> {
  const { program, args, read } = desktop();
  const answer = await runProgram(program, args, { limit: 3000 }).catch(() => undefined);
  if (answer?.code !== 0) return last;
  const { script, ...found } = read(answer.output.toString());
  return { ...found, ...(script && { script: await scriptAt(script).catch(() => undefined) }) };
}

/** Fails where it can't be had, such as at home. */
async function scriptAt(address: string): Promise<ProxyScript> {
  const answer = await direct(address, { signal: AbortSignal.timeout(3000) });
  if (!answer.ok) throw new Error(`The proxy's script isn't there: ${answer.status}.`);
  const { proxyScript } = await import('./proxy-script.ts');
  return proxyScript(await answer.text());
}
