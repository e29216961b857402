// From a group of the board to the section of the table that is linked to it.

import { selectionGroups } from '../../../canvas/page/board/selection.ts';
import { command } from '../../../canvas/page/panels/buttons.ts';
import { menuEntries, menusClose } from '../../../canvas/page/panels/menu-entries.ts';
import { toast } from '../../../page/toast.ts';
import { shown } from '../state/records.ts';
import { selectCell } from '../state/selection.ts';
import { load, state } from '../state/tables.ts';
import { view } from '../state/view.ts';
import { showSection } from '../state/wanted-section.ts';

/**
 * Leads from a selected board group to the table section linked to it. Links are stored by
 * section, so `sectionOf` searches them backwards and takes the first section that names the
 * group. The menu entry fits only where that search succeeds; the command loads the tables first
 * and then searches again.
 */
const sectionOf = (groupId: string): string | undefined =>
  Object.entries(view.sectionLinks ?? {}).find(([, group]) => group === groupId)?.[0];

export function installSectionLinks(): void {
  menuEntries.add({ id: 'open-in-table', fits: ({ whole }) => !!whole && !!sectionOf(whole.id) });
  command('open-in-table', async () => {
    const [group] = selectionGroups();
    menusClose.tell();
    if (group) await openLinkedSection(group.id);
  });
}

async function openLinkedSection(groupId: string): Promise<void> {
  await load();
  const section = state?.table?.sections?.find(({ id }) => id === sectionOf(groupId));
  if (!section) {
    toast('This group has no linked table section.');
    return;
  }
  showSection(section.id);
  // An empty section, or one absent from the shown groups, is still asked for, but the selected
  // cell stays as it was.
  const first = shown().groups.find(({ key }) => key === section.id)?.rows[0];
  if (first) selectCell({ row: first.id, column: shown().columns[0]!.id });
}
