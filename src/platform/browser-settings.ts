// What only the browser's own settings can do, written before it reads them. It keeps settings, cookies and storage for
// each of its profiles: ours for all windows, and one for each site.
//   - It opens connections ahead of time, to wherever a page might go next. A widget would only have to name an
//     address to tell a stranger something, so this must be off.
//   - It remembers how far a page was magnified. Nothing here does that on purpose, so each start is a way out.
//   - It offers to translate our pages, over the window's own buttons.
//   - It asks the network through a proxy: the gate that leads to a window's site, or to a player in a frame. Our own
//     windows go there for nothing on this computer.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gateAddress, pageHosts } from './addresses.ts';

type Settings = {
  net?: { network_prediction_options?: number };
  translate?: { enabled: boolean };
  partition?: { per_host_zoom_levels?: object };
  proxy?: { mode: 'fixed_servers'; server: string; bypass_list: string };
};

/** The browser's name for the profile of all windows without a site. */
export const ownProfile = 'Default';

const never = 2;

/** In the profile of a site, everything but our own pages goes through the gate; the browser would leave out all of this computer by itself. */
export const throughGate = { server: gateAddress, bypass_list: ['<-loopback>', ...pageHosts].join(';') };

export function settleBrowser(folder: string, profile = ownProfile): void {
  const file = join(folder, profile, 'Preferences');
  let settings: Settings = {};
  try {
    settings = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    mkdirSync(join(folder, profile), { recursive: true });
  }
  const changed: Settings = {
    ...settings,
    net: { ...settings.net, network_prediction_options: never },
    translate: { enabled: false },
    partition: { ...settings.partition, per_host_zoom_levels: undefined },
    proxy: { mode: 'fixed_servers', ...(profile === ownProfile ? { ...throughGate, bypass_list: '' } : throughGate) },
  };
  const text = JSON.stringify(changed);
  if (text !== JSON.stringify(settings)) writeFileSync(file, text);
}
