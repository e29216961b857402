// How Home lists boards. The service sorts them for the first time, the page whenever its reader chooses another order.

export const homeOrders = { edited: 'Last edited', visited: 'Last visited', name: 'Name' } as const;
export type HomeOrder = keyof typeof homeOrders;

type Listed = { name: string; edited: number; visited: number };

export const homeOrder =
  (order: HomeOrder) =>
  (a: Listed, b: Listed): number =>
    (order === 'name' ? 0 : b[order] - a[order]) || a.name.localeCompare(b.name, undefined, { numeric: true });

/** How the reader wants the list, kept in this cookie: "list name", for example. */
export const homeCookie = 'home';
export type HomeLook = { isList: boolean; order: HomeOrder };

export function readHomeLook(cookies = ''): HomeLook {
  const [, layout, order = ''] = /(?:^|; )home=(tiles|list)\.(\w+)/.exec(cookies) ?? [];
  return { isList: layout === 'list', order: Object.hasOwn(homeOrders, order) ? (order as HomeOrder) : 'edited' };
}
