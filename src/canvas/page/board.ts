// Where the board's page begins.

import { start } from './start.ts';

start();
