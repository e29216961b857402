// The corners of a box, as its handles and those who drag them name them.

export const corners = ['se', 'sw', 'ne', 'nw'] as const;
export type Corner = (typeof corners)[number];
