// The application with an assistant that brings files. The sites are played by this computer, the model by what is
// written here.
//
//   const { sites, start, stop } = await startBringing();
//   sites.file('files.example/coast.jpg', { type: 'image/jpeg', body });
//   const { app, bring } = await start();
//   const told = await bring('https://files.example/coast.jpg');   what the model was told in the end

import { type App, type AppOptions, startApp, until } from './app.ts';
import { call, type ModelRequest, startModel } from './model.ts';
import { startTestService, visit } from './service.ts';
import { startSharedSites } from './shared-sites.ts';

const policy = {
  downloadTypes: ['image', 'document', 'video', 'archive'],
  videoQuality: 'medium',
  documentFormats: ['pdf'],
};

/** What the last call has answered. */
const outputOf = ({ input }: ModelRequest): string => {
  const { output } = input.at(-1)!;
  return typeof output === 'string' ? output : (output as { text?: string }[]).map(({ text }) => text).join('');
};

export type Bringing = Awaited<ReturnType<typeof startBringing>>;

export async function startBringing() {
  const [model, service, sites] = await Promise.all([startModel(), startTestService(), startSharedSites()]);
  const mara = service.member('Mara');
  await visit(mara, '/assistant', { address: model.address, model: 'large', key: 'sk-key-of-mara' });

  async function start(options: AppOptions = {}): Promise<{ app: App; bring(...urls: string[]): Promise<string> }> {
    const NODE_OPTIONS = `${sites.env.NODE_OPTIONS} ${options.env?.['NODE_OPTIONS'] ?? ''}`;
    const app = await startApp({ ...options, member: mara, env: { ...sites.env, ...options.env, NODE_OPTIONS } });
    await app.page.waitForSelector('html[data-kestle-access=true]');
    const opened = await app.page.evaluate(() => board.ai('workbench-open'));
    const { origin, hash } = new URL((opened as { value: { url: string } }).value.url);
    const ask = async (route: string, body: object) => {
      const headers = { Authorization: `Bearer ${hash.slice(1)}` };
      return (await fetch(`${origin}/api/${route}`, { method: 'POST', headers, body: JSON.stringify(body) })).json();
    };

    async function bring(...urls: string[]): Promise<string> {
      let told = '';
      model.next(call('register_download_links', { urls }));
      model.next((request) => {
        const { links } = JSON.parse(outputOf(request));
        const importIds = links.map(({ importId }: { importId: string }) => importId);
        return [call('import_sources', { importIds, policy })];
      });
      model.next((request) => {
        told = outputOf(request);
        return ['Done.'];
      });
      const { id } = await ask('new', {});
      await ask('send', { id, text: `Bring these files: ${urls.join(' ')}` });
      return until(() => told, 120_000);
    }
    return { app, bring };
  }

  const stop = () => Promise.all([service.stop(), model.stop(), sites.stop()]);
  return { sites, start, stop };
}
