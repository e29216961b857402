// Where the board's page begins.

import '../../chrome/page/image-surfaces.ts';
import { loadAtRest } from '../../page/later.ts';
import { start } from './start.ts';

start();
loadAtRest();
