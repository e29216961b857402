// How the application reaches other computers: directly, or through the proxy that the environment names or, where that
// is silent, the settings of the desktop.

import { type Proxies, proxiesIn, proxyFor, readProxy, wayOut } from '../service/proxies.ts';
import { runProgram } from './program.ts';

export const network = wayOut(
  async (url) => proxyFor(url, await proxies()),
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
  const { http, https, except } = await proxies();
  if (!http && !https) return {};
  // Most know no asterisk.
  const names = except.map((each) => each.replace(/^\*\./, '.'));
  return {
    ...(http && { http_proxy: http.href }),
    ...(https && { https_proxy: https.href }),
    no_proxy: ['localhost', '127.0.0.1', '::1', ...names].join(),
  };
}

const none: Proxies = { except: [] };
/** Of the desktop. The settings are read anew after a minute, and as soon as a request has failed. */
let known = Promise.resolve(none);
let readAt = 0;

function proxies(): Promise<Proxies> {
  const named = proxiesIn(process.env);
  if (named.http || named.https) return Promise.resolve(named);
  if (Date.now() > readAt + 60_000) {
    readAt = Date.now();
    known = ofDesktop(known);
  }
  return known.then(({ except, ...found }) => ({ ...found, except: [...except, ...named.except] }));
}

/** `last` is what was known before. A busy computer may not answer in time, and one without a desktop never does. */
async function ofDesktop(last: Promise<Proxies>): Promise<Proxies> {
  const { program, args, read } = desktops[process.platform] ?? gnome;
  const answer = await runProgram(program, args, { limit: 3000 }).catch(() => undefined);
  return answer?.code === 0 ? read(answer.output.toString()) : last;
}

type Desktop = {
  readonly program: string;
  readonly args: string[];
  read(output: string): Proxies;
};

const gnome: Desktop = {
  program: 'gsettings',
  args: ['list-recursively', 'org.gnome.system.proxy'],
  read(output) {
    const settings = pairs(output, /^org\.gnome\.system\.proxy\.?(\S* \S+) (.*)$/gm);
    const texts = (name: string): string[] =>
      [...(settings.get(name) ?? '').matchAll(/(["'])((?:\\.|(?!\1).)*)\1/g)].map(([, , text = '']) =>
        text.replace(/\\(.)/g, '$1'),
      );
    const isSecret = settings.get('http use-authentication') === 'true';
    const proxy = (kind: string): URL | undefined => {
      const [host] = texts(`${kind} host`);
      const found = host ? readProxy(`${host}:${settings.get(`${kind} port`)}`) : undefined;
      if (!found || !isSecret) return found;
      const [name = '', password = ''] = ['user', 'password'].flatMap((of) => texts(`http authentication-${of}`));
      return Object.assign(found, { username: name, password });
    };
    return texts(' mode')[0] === 'manual'
      ? { http: proxy('http'), https: proxy('https'), except: texts(' ignore-hosts') }
      : none;
  },
};

const desktops: Partial<Record<NodeJS.Platform, Desktop>> = {
  win32: {
    program: 'reg',
    args: ['query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'],
    read(output) {
      const settings = pairs(output, /^ +(\w+) +REG_\w+ +(.*?)\r?$/gm);
      if (Number(settings.get('ProxyEnable')) !== 1) return none;
      const servers = settings.get('ProxyServer') ?? '';
      // Either one for everything, or "http=proxy:8080;https=proxy:8080".
      const proxy = (kind: string): URL | undefined =>
        readProxy(servers.includes('=') ? new RegExp(`(?:^|;)${kind}=([^;]*)`).exec(servers)?.[1] : servers);
      const except = (settings.get('ProxyOverride') ?? '').split(/[\s;]+/).filter(Boolean);
      return { http: proxy('http'), https: proxy('https'), except };
    },
  },
  darwin: {
    program: 'scutil',
    args: ['--proxy'],
    read(output) {
      const settings = pairs(output, /^ +(\w+) : (.*)$/gm);
      const proxy = (kind: string): URL | undefined =>
        settings.get(`${kind}Enable`) === '1'
          ? readProxy(`${settings.get(`${kind}Proxy`)}:${settings.get(`${kind}Port`)}`)
          : undefined;
      // The list of exceptions is numbered.
      const listed = [...settings].filter(([name]) => /^\d+$/.test(name)).map(([, each]) => each);
      const local = settings.get('ExcludeSimpleHostnames') === '1' ? ['<local>'] : [];
      return { http: proxy('HTTP'), https: proxy('HTTPS'), except: [...listed, ...local] };
    },
  },
};

const pairs = (text: string, line: RegExp): Map<string, string> =>
  new Map([...text.matchAll(line)].map(([, name = '', value = '']) => [name, value]));
