// Where the board's page begins.

import '../../chrome/page/image-surfaces.ts';
import { start } from './start.ts';

start();
