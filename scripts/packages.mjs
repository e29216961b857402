// Comes before npm run build: installs the packages that a fresh clone or an update lacks.

import { main, setUpPackages } from './setup.mjs';

await main(setUpPackages);
