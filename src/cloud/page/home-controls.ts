// What the application adds to the online service's pages, above all to the list of boards. It runs beside them, in a
// world of its own: their scripts never meet `desk`, and nothing here relies on more than the names of their elements.

import { setUpAccountMenu } from './account-menu.ts';
import { takeOverCreating, takeOverDeleting } from './board-dialogs.ts';
import { addLocalBoards } from './local-boards.ts';
import { quietLinks } from './quiet-links.ts';
import { addUpdateControl } from './update-control.ts';

addEventListener('DOMContentLoaded', () => {
  if (location.pathname === '/account') addControls();
  quietLinks();
  // Keys scroll what has the focus.
  document.body.tabIndex = -1;
  if (document.activeElement === document.body) document.body.focus();
});

function addControls(): void {
  const boards = document.getElementById('home-board-content');
  if (boards) scrollByKeys(boards);
  const menu = document.querySelector<HTMLDetailsElement>('details.home-account');
  if (menu) setUpAccountMenu(menu);
  addUpdateControl();
  takeOverDeleting();
  takeOverCreating();
  if (!location.search) void addLocalBoards(desk.localBoards, (section) => (boards ?? document.body).prepend(section));
}

function scrollByKeys(area: HTMLElement): void {
  Object.assign(area, { tabIndex: 0, role: 'region', ariaLabel: 'Boards' });
  area.addEventListener('keydown', (event) => {
    if (event.target !== area || event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return;
    const page = area.clientHeight * 0.9;
    const { scrollTop, scrollHeight } = area;
    const goals: Record<string, number> = {
      Home: 0,
      End: scrollHeight,
      PageUp: scrollTop - page,
      PageDown: scrollTop + page,
    };
    const top = goals[event.key];
    if (top === undefined) return;
    event.preventDefault();
    area.scrollTo({ top, behavior: 'instant' });
  });
}
