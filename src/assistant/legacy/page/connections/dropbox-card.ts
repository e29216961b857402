// Dropbox: whether it is linked.

import { make } from '../../../../page/elements.ts';
import { call } from '../../../../page/results.ts';
import type { Strip } from './card.ts';
import { note, type SourceCard, sourceCard } from './source-card.ts';

export function dropboxCard(strip: Strip): { dispose(): void } {
  // The paint function uses source and unlink, which have no value until this call has returned,
  // so sourceCard must not paint while it is being called.
  const source: SourceCard = sourceCard(strip, 'dropbox', {
    load: () => call(board.ai('dropbox-status')),
    refreshLabel: 'Refresh Dropbox',
    paint: ({ linked, email }) =>
      linked
        ? [make('p', {}, email), note('Choose folders and review uploads in Assistant.'), unlink()]
        : [
            note('Import files from Dropbox, or send board originals to your folders.'),
            source.button('Link Dropbox', async () => {
              // Only starts the linking. The user finishes it at Dropbox, so the card isn't
              // refreshed here and the text asks for that.
              await call(board.ai('dropbox-link'));
              return 'Authorize Dropbox, then refresh this connection.';
            }),
          ],
    paintFailed: () => [],
  });
  const unlink = () =>
    source.button('Unlink Dropbox…', async () =>
      source.confirm(['Unlink Dropbox? Assistant will lose access.'], async () => {
        // Without revoked the account is unlinked here, but the grant at Dropbox remains, and the
        // user is told to remove it there.
        const { revoked } = await call(board.ai('dropbox-unlink'));
        await source.refresh();
        return revoked ? undefined : 'Unlinked from Quillfen. Remove the remaining grant in Dropbox connected apps.';
      }),
    );
  return source;
}
