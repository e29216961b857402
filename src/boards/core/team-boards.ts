// Boards that are kept by the online service.

/** Opens one on the canvas. Answers false when the canvas stays as it is. */
export async function openTeamBoard(_id: string): Promise<boolean> {
  return false;
}
