// The arrow keys, Home and End walk through the rows of whatever menu has the focus. None stays open behind another
// window: the browser closes menus only at a press in their own.

const menu = '.vq-menu-surface';
const typing = 'input:not([type="checkbox"]), textarea, select, [contenteditable="true"]';

export function installMenuKeys(): void {
  addEventListener('keydown', (event) => {
    const { target, key } = event;
    const surface = target instanceof Element && !target.matches(typing) && target.closest(menu);
    if (!surface || event.defaultPrevented) return;
    const rows = [...surface.querySelectorAll<HTMLElement>('button:enabled, summary, a')].filter(
      // Not those of a menu inside this one.
      (row) => row.closest(menu) === surface && row.checkVisibility(),
    );
    const at = rows.indexOf(document.activeElement as HTMLElement);
    const next = { ArrowDown: at + 1, ArrowUp: at < 0 ? -1 : at - 1, Home: 0, End: -1 }[key];
    if (next === undefined || !rows.length) return;
    event.preventDefault();
    rows.at(next % rows.length)!.focus();
  });
  // A press in the frame of a widget tells the page only this, too.
  addEventListener('blur', () => {
    // Whoever looks up elsewhere what to type comes back to it.
    const open = document.querySelectorAll<HTMLElement>(`${menu}[popover="auto"]:popover-open:not(:has(${typing}))`);
    for (const each of open) each.hidePopover();
  });
}
