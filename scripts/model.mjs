// Plays a model, to try the assistant by hand:  node scripts/model.mjs [port]
// What it understands stands in tests/model-by-hand.ts.

import { runTypeScript } from './typescript.mjs';

await runTypeScript('tests/model-by-hand.ts');
