// What users click in their texts opens in the system's browser or mail program.

const allowed = new Set(['http:', 'https:', 'mailto:']);

/** The address as the system gets it. Files and commands are never opened this way. */
export function linkToOpen(text: string): string {
  const { protocol, href } = new URL(text);
  if (!allowed.has(protocol) || /[\r\n]/.test(text)) throw new Error('Use a web or email link.');
  return href;
}
