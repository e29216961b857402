// The page behind a review link. The address says what shows: "#3" is the third file, "#3/write" the place to write on a
// phone, and nothing is the list of files there, and elsewhere the first file.

import { byId } from '../../../page/elements.ts';
import { installComposer } from './composer.ts';
import { installFeed } from './feed.ts';
import { installFiles } from './files.ts';
import { installInk } from './ink.ts';
import { installPlayback } from './playback.ts';
import { listen, review, show, shown } from './review.ts';
import { installStage } from './stage.ts';

// The service doesn't know where its reader lives.
for (const time of document.querySelectorAll('time'))
  time.textContent = new Intl.DateTimeFormat('en-GB', { day: 'numeric', month: 'long' }).format(
    new Date(time.dateTime),
  );

installFiles();
installStage();
installPlayback();
installInk();
installFeed();
installComposer();

let isFirst = true;

function go(): void {
  const [, number, view] = /^#(\d+)(?:\/(write))?$/.exec(location.hash) ?? [];
  const at = Math.min(review.files.length, Math.max(1, Number(number ?? 1))) - 1;
  document.body.dataset['view'] = view ?? (number ? 'file' : 'files');
  if (isFirst || at !== shown) show(at);
  isFirst = false;
  if (view) byId('text').focus();
}

addEventListener('hashchange', go);
byId('begin').addEventListener('click', () => (location.hash = `#${shown + 1}/write`));
byId('leave').addEventListener(
  'click',
  () => (location.hash = document.body.dataset['view'] === 'write' ? `#${shown + 1}` : ''),
);
go();
listen();
