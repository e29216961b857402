// Kills the running application again and again and checks what is left:  npm run torture -- 100

import { runTypeScript } from './typescript.mjs';

const { torture, clearTorture } = await runTypeScript('tests/torture.ts');
const faults = await torture(Number(process.argv[2] ?? 100), console.log);
clearTorture();
console.log(faults.length ? `${faults.length} rounds lost something.` : 'Nothing was lost.');
process.exit(faults.length ? 1 : 0);
