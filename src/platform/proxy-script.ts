// Some networks say by a script which proxy leads where. Whoever is in the network may have written it, so it runs in a
// machine of its own, which knows nothing of this computer but how to look up names, and not for long.

import { readFile } from 'node:fs/promises';
import { networkInterfaces } from 'node:os';
import { createPacResolver } from 'pac-resolver';
import { QuickJS } from 'quickjs-wasi';
import { readProxy } from '../service/proxies.ts';

export type ProxyScript = (url: URL) => Promise<URL | undefined>;

/** In milliseconds, without a pause: nothing else is done meanwhile. */
const longest = 1000;
/** In bytes. */
const mostMemory = 32 * 1024 * 1024;

let last: { text: string; find: Promise<Find> } | undefined;
type Find = ReturnType<typeof createPacResolver>;

/** What the script can't say anything of is reached directly, as browsers do. */
export async function proxyScript(text: string): Promise<ProxyScript> {
  if (last?.text !== text) last = { text, find: start(text) };
  const find = await last.find;
  const known = new Map<string, Promise<URL | undefined>>();
  return ({ origin, host }) => {
    const asked = origin === 'null' ? `https://${host}` : origin.replace(/^ws/, 'http');
    const answer = known.get(asked) ?? find(asked).then(firstIn, () => undefined);
    known.set(asked, answer);
    return answer;
  };
}

async function start(text: string): Promise<Find> {
  let began = 0;
  function isLate(): boolean {
    if (!began) setImmediate(() => (began = 0));
    began ||= performance.now();
    return performance.now() > began + longest;
  }
  const machine = await QuickJS.create({
    wasm: await readFile(new URL(import.meta.resolve('quickjs-wasi/quickjs.wasm'))),
    memoryLimit: mostMemory,
    interruptHandler: isLate,
  });
  return createPacResolver(machine, text, { sandbox: { alert: () => {}, myIpAddress: ownAddress } });
}

/** Such as "PROXY proxy.example:8080; DIRECT". */
function firstIn(answer: string): URL | undefined {
  for (const each of answer.split(';')) {
    const [kind = '', address] = each.trim().toLowerCase().split(/\s+/);
    if (kind === 'direct') return undefined;
    const proxy = /^(proxy|https?)$/.test(kind) && readProxy(`${kind === 'https' ? kind : 'http'}://${address}`);
    if (proxy) return proxy;
  }
  return undefined;
}

const ownAddress = (): string =>
  Object.values(networkInterfaces())
    .flatMap((addresses = []) => addresses)
    .find(({ family, internal }) => family === 'IPv4' && !internal)?.address ?? '127.0.0.1';
