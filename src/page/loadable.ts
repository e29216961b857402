// Records and answers of the core name media by a private address, such as pelmedia://asset/<id>. A browser
// loads such an address only in this form. Use it wherever a source is set; keep the private one in records.

declare const __quillfenSecret: string;

export function loadable(address: string): string {
  const [, scheme, rest] = /^(pelmedia|vqchat|vqwidget):\/\/(.*)$/.exec(address) ?? [];
  if (!scheme || !rest) return address;
  if (scheme !== 'vqwidget') return `http://${scheme}.localhost/${__quillfenSecret}/${rest}`;
  // Each widget has a host of its own, and with it a process: an endless loop stops only itself. It can read its
  // address, and must not learn the secret there.
  const number = rest
    .replace(/^.*\//, '')
    .replace(/[^a-z0-9-]/gi, '')
    .toLowerCase();
  return `http://${scheme}-${number}.localhost/widget/${rest}`;
}
