// Takes a picture of the running application:  node scripts/shot.mjs out.png --size 1360x900 --eval "script"
// See docs/testing.md.

import { runTypeScript } from './typescript.mjs';

await runTypeScript('tests/shot.ts');
