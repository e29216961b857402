// The core process: one for each profile. The browser takes longer to start than everything else together, so this part
// only starts that, and comes in a file of its own. The application is loaded meanwhile.

import { wasDark } from '../../chrome/core/stored-appearance.ts';
import { takeProfile } from '../../platform/instance.ts';
import { launch } from '../../platform/launch.ts';
import { openAlready } from '../../platform/open-already.ts';
import { isForeignLink } from '../../platform/own-links.ts';
import { makeProfile, profileFolder } from './profile.ts';

const env = process.env;
const profile = profileFolder();

/** Test profiles may run side by side, but for those of test users. */
const isSingle = env['QUILLFEN_TEST_USER_VIEW'] === '1' || !env['PELLITON_TEST_PROFILE'];

async function start(): Promise<void> {
  if (isForeignLink(process.argv)) return;
  makeProfile(profile);
  if (isSingle && !(await takeProfile(profile))) return console.log(openAlready);

  const launched = await launch({
    profile,
    first: { page: 'board', frame: false },
    isDark: wasDark(profile),
    headless: env['QUILLFEN_HEADLESS'] === '1',
    rehearsal: env['QUILLFEN_REHEARSAL'] === '1',
  });
  const { run } = await import('./application.ts');
  await run(launched, isSingle);
}

start()
  .catch((error: Error) => {
    console.error(error.message);
    process.exitCode = 1;
  })
  .finally(() => process.exit());
