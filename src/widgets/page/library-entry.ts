// "My widgets" is loaded when somebody opens it.

import { later } from '../../page/later.ts';

export const library = later(() => import('./library.ts'));
