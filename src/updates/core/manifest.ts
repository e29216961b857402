// What the feed says of its newest version. Nothing in it counts before its signature has proved to be ours.

import { verify } from 'node:crypto';

export type Release = {
  version: string;
  releaseNotes: string;
  files: readonly [{ url: string; sha512: string; size: number }];
};

/**
 * What differs between the two platforms; `verified` does the rest for both.
 */
type Rules = {
  readonly name: (version: string) => string;
  readonly fits: (payload: Record<string, unknown>) => boolean;
  readonly faults: Record<'manifest' | 'unsigned' | 'signature' | 'details' | 'file', string>;
};

const windows = (channel: string): Rules => ({
  name: (version) => `Pelliton-${version}-x64.exe`,
  fits: (payload) => payload['channel'] === channel,
  faults: {
    manifest: 'Invalid update manifest.',
    unsigned: 'Unsigned update.',
    signature: 'Update signature is invalid.',
    details: 'Invalid update details.',
    file: 'Invalid update file.',
  },
});

const mac: Rules = {
  name: (version) => `Quillfen-${version}-arm64.zip`,
  fits: ({ channel, platform, arch }) => channel === 'beta' && platform === 'darwin' && arch === 'arm64',
  faults: {
    manifest: 'Invalid Mac update manifest.',
    unsigned: 'Unsigned Mac update.',
    signature: 'Mac update signature is invalid.',
    details: 'Invalid Mac update details.',
    file: 'Invalid Mac update archive.',
  },
};

/**
 * The default also stands in when a feed names no channel and `undefined` is passed.
 */
export const verifyEnvelope = (text: unknown, publicKey: string, channel = 'beta'): Release =>
  verified(text, publicKey, windows(channel));
export const verifyMacEnvelope = (text: unknown, publicKey: string): Release => verified(text, publicKey, mac);

function verified(text: unknown, publicKey: string, { name, fits, faults }: Rules): Release {
  const demand = (holds: boolean, fault: keyof Rules['faults']): void => {
    if (!holds) throw new Error(faults[fault]);
  };
  demand(typeof text === 'string' && text.length <= 96_000, 'manifest');
  // `Object` turns a JSON null into an empty object, which then fails as unsigned instead of
  // breaking the destructuring.
  const { payload, signature } = Object(JSON.parse(text as string));
  demand(typeof payload === 'string' && typeof signature === 'string', 'unsigned');
  const bytes = Buffer.from(payload, 'base64');
  // The signature covers the decoded bytes, and the same bytes are parsed below. With null as the
  // algorithm, the key's type decides it.
  demand(verify(null, bytes, publicKey, Buffer.from(signature, 'base64')), 'signature');

  const release = Object(JSON.parse(bytes.toString())) as Release & Record<string, unknown>;
  const { version, releaseNotes, files } = release;
  // Three plain numbers are what the comparison of versions can split and count; '1.2.3-beta' is
  // refused.
  const isWhole =
    fits(release) &&
    typeof version === 'string' &&
    /^\d+\.\d+\.\d+$/.test(version) &&
    typeof releaseNotes === 'string' &&
    releaseNotes.length <= 12_000 &&
    Array.isArray(files) &&
    files.length === 1;
  // This has to come before `files[0]` is read, as `files` may be anything until here.
  demand(isWhole, 'details');
  // The name must follow from the version, which has only digits and dots, so `url` can't lead to
  // another folder. 64 bytes of SHA-512 make 88 characters of base64: 86 and '=='.
  const { url, sha512, size } = Object(files[0]) as Release['files'][0];
  const isFile =
    url === name(version) &&
    typeof sha512 === 'string' &&
    /^[A-Za-z\d+/]{86}==$/.test(sha512) &&
    Number.isInteger(size) &&
    size >= 1 &&
    size <= 2_000_000_000;
  demand(isFile, 'file');
  return release;
}
