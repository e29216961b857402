// What each system's settings say of proxies, as a small program of its own tells it.

import { type Proxies, readProxy } from '../service/proxies.ts';

/** `script` is the address of one that says which proxy leads where. */
type Found = Proxies & { readonly script?: string | undefined };

/**
 * `read` works on the printed text alone and starts nothing, so it can be tried with a sample of
 * the output.
 */
type Desktop = {
  readonly program: string;
  readonly args: string[];
  read(output: string): Found;
};

export const desktop = (): Desktop => desktops[process.platform] ?? gnome;

const none: Found = { except: [] };

const gnome: Desktop = {
  program: 'gsettings',
  args: ['list-recursively', 'org.gnome.system.proxy'],
  read(output) {
    // A name is what follows the schema's common part, then a space and the key:
    // `org.gnome.system.proxy.http host 'a'` is kept under `http host`. The schema itself has
    // nothing there, so its own keys begin with the space, as in ` mode` below.
    const settings = pairs(output, /^org\.gnome\.system\.proxy\.?(\S* \S+) (.*)$/gm);
    // Values come quoted, alone or in a list: `['localhost', '::1']` gives two texts, and an empty
    // list or a missing setting none. The backslash before an escaped character goes.
    const texts = (name: string): string[] =>
      [...(settings.get(name) ?? '').matchAll(/(["'])((?:\\.|(?!\1).)*)\1/g)].map(([, , text = '']) =>
        text.replace(/\\(.)/g, '$1'),
      );
    const isSecret = settings.get('http use-authentication') === 'true';
    // An empty host means no proxy of this kind. Name and password are those set for http,
    // whichever kind is asked for; assigning them goes through the URL's setters, which encode
    // what an address can't hold.
    const proxy = (kind: string): URL | undefined => {
      const [host] = texts(`${kind} host`);
      const found = host ? readProxy(`${host}:${settings.get(`${kind} port`)}`) : undefined;
      if (!found || !isSecret) return found;
      const [name = '', password = ''] = ['user', 'password'].flatMap((of) => texts(`http authentication-${of}`));
      return Object.assign(found, { username: name, password });
    };
    const [mode] = texts(' mode');
    if (mode === 'auto') return { ...none, script: texts(' autoconfig-url')[0] };
    return mode === 'manual' ? { http: proxy('http'), https: proxy('https'), except: texts(' ignore-hosts') } : none;
  },
};

const desktops: Partial<Record<NodeJS.Platform, Desktop>> = {
  win32: {
    program: 'reg',
    args: ['query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'],
    read(output) {
      const settings = pairs(output, /^ +(\w+) +REG_\w+ +(.*?)\r?$/gm);
      const script = settings.get('AutoConfigURL');
      // A script goes before the switch below, which decides on the fixed servers alone.
      if (script) return { ...none, script };
      // `reg` prints the number in hexadecimal: `0x1` becomes 1, and a missing value NaN, which
      // counts as off.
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
      // What stands further in holds for one of the computer's connections alone, but for the numbered exceptions.
      const settings = pairs(output, /^ {2}(?: {2}(?=\d))?(\w+) : (.*)$/gm);
      if (settings.get('ProxyAutoConfigEnable') === '1')
        return { ...none, script: settings.get('ProxyAutoConfigURLString') };
      const proxy = (kind: string): URL | undefined =>
        settings.get(`${kind}Enable`) === '1'
          ? readProxy(`${settings.get(`${kind}Proxy`)}:${settings.get(`${kind}Port`)}`)
          : undefined;
      // The exceptions are a list, whose entries are printed with their index as the name, as in
      // `0 : *.local`.
      const listed = [...settings].filter(([name]) => /^\d+$/.test(name)).map(([, each]) => each);
      const local = settings.get('ExcludeSimpleHostnames') === '1' ? ['<local>'] : [];
      return { http: proxy('HTTP'), https: proxy('HTTPS'), except: [...listed, ...local] };
    },
  },
};

/**
 * `line` needs the global flag, or `matchAll` throws, and two groups for name and value. Of a
 * repeated name the last value stays.
 */
const pairs = (text: string, line: RegExp): Map<string, string> =>
  new Map([...text.matchAll(line)].map(([, name = '', value = '']) => [name, value]));
