/** A new random id for an item, drawing, group, layer, comment or request. */
export const uid = (): string => crypto.randomUUID();
