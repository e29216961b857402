// Why a connection was refused that came about: by the names of Node.js and of the browser.

const faults: readonly (readonly [RegExp, string])[] = [
  [/CERT_HAS_EXPIRED|CERT_NOT_YET_VALID|CERT_DATE_INVALID/, 'has expired, or the clock of this computer is wrong'],
  [/ALTNAME_INVALID|CERT_COMMON_NAME_INVALID/, 'is made for another address'],
  [/CERT|SELF_SIGNED|UNABLE_TO_VERIFY/, 'comes from nobody whom this computer knows'],
];

/** A sentence for the user; nothing if the certificate isn't the reason. */
export function certificateFault(reason: string, address: string): string | undefined {
  const fault = faults.find(([name]) => name.test(reason))?.[1];
  return fault && `The certificate of ${new URL(address).host} ${fault}. Tell whoever looks after that address.`;
}
