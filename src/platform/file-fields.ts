// File fields of pages open the system's dialog, as everything else does. The browser's own one forgets what was chosen
// by a double click or Enter.

import type { Devtools } from './devtools.ts';
import type { Host, HostWindow } from './host.ts';

type FileFields = {
  devtools: Devtools;
  /** The window that a page or frame stands in. */
  windowOf(session: string): HostWindow | undefined;
  host: Pick<Host, 'dialogs' | 'notice'>;
};

/** Pages and frames ask once their session has been told to, by `Page.setInterceptFileChooserDialog`. */
export function answerFileFields({ devtools, windowOf, host }: FileFields): void {
  devtools.on('Page.fileChooserOpened', async ({ backendNodeId, mode }, session) => {
    const parent = windowOf(session ?? '');
    if (!backendNodeId || !parent) return;
    // A field that isn't on the page would be gone before the user has chosen.
    const { object } = await devtools.send('DOM.resolveNode', { backendNodeId }, session);
    const { objectId } = object;
    try {
      const { node } = await devtools.send('DOM.describeNode', { objectId }, session);
      const attribute = (name: string): string => node.attributes?.[node.attributes.indexOf(name) + 1 || -1] ?? '';
      const files = await host.dialogs.open({
        ...{ parent, title: attribute('title') || attribute('aria-label') || 'Choose a file' },
        ...{ several: mode === 'selectMultiple', filters: filtersOf(attribute('accept')) },
      });
      if (files) await devtools.send('DOM.setFileInputFiles', { files, objectId }, session);
    } catch (error) {
      void host.notice({ title: 'No file was chosen', body: (error as Error).message });
    } finally {
      devtools.send('Runtime.releaseObject', { objectId: objectId! }, session).catch(() => {});
    }
  });
}

/** Endings and types of files, as a field names them; none where it takes any of a sort. */
function filtersOf(accept: string): { name: string; extensions: string[] }[] {
  const extensions = accept
    .split(',')
    .map((each) => each.trim().replace(/^.*[./]/, ''))
    .flatMap((each) => (each === 'jpeg' ? ['jpg', 'jpeg'] : each));
  return accept && !extensions.includes('*') ? [{ name: 'Files', extensions }] : [];
}
