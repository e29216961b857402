// The board is saved with what is being typed in its tables, and takes their undo steps along when it moves to a team.

import { belongings } from '../../../canvas/page/commands/save.ts';
import { beforeSaving } from '../../../canvas/page/commands/settle.ts';
import { getWorkspace, settled, workspace } from '../state/tables.ts';

export function installSaving(): void {
  beforeSaving.add(settled);
  belongings.add(() => {
    const steps = workspace?.checkpoint;
    return () => steps && getWorkspace().adopt(steps);
  });
}
