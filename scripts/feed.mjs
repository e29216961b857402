// Makes the feed that the application updates itself from: a folder of static files, to be put at the address that the
// release's settings name.
//
//   node scripts/feed.mjs --keys FOLDER                        new keys: private.pem signs, public.pem goes into the settings
//   node scripts/feed.mjs --out FOLDER --key private.pem --version 1.8.0 --installer FILE [--notes FILE] [--mac]

import { createHash, createPrivateKey, generateKeyPairSync, sign } from 'node:crypto';
import { copyFileSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';

const text = { type: 'string' };
const { values } = parseArgs({
  options: {
    ...{ keys: text, out: text, key: text, version: text, installer: text, notes: text },
    mac: { type: 'boolean' },
  },
});

if (values.keys) makeKeys(values.keys);
else if (values.out && values.key && values.version && values.installer) makeFeed(values);
else {
  console.error('Name --keys, or --out, --key, --version and --installer. The head of this file says more.');
  process.exit(1);
}

function makeKeys(folder) {
  mkdirSync(folder, { recursive: true });
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  writeFileSync(join(folder, 'private.pem'), privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600 });
  writeFileSync(join(folder, 'public.pem'), publicKey.export({ type: 'spki', format: 'pem' }));
}

function makeFeed({ out, key, version, installer, notes, mac }) {
  const base = join(out, mac ? 'beta/mac' : 'beta');
  const name = mac ? `Quillfen-${version}-arm64.zip` : `Pelliton-${version}-x64.exe`;
  mkdirSync(join(base, 'files'), { recursive: true });
  copyFileSync(installer, join(base, 'files', name));
  const sha512 = createHash('sha512').update(readFileSync(installer)).digest('base64');
  const release = {
    channel: 'beta',
    ...(mac && { platform: 'darwin', arch: 'arm64' }),
    version,
    releaseNotes: notes ? readFileSync(notes, 'utf8') : '',
    files: [{ url: name, sha512, size: statSync(installer).size }],
  };
  const payload = Buffer.from(JSON.stringify(release));
  const signature = sign(null, payload, createPrivateKey(readFileSync(key)));
  // Last, so that nobody hears of a file that isn't there yet.
  writeFileSync(
    join(base, mac ? 'update.json' : 'latest.json'),
    JSON.stringify({ payload: payload.toString('base64'), signature: signature.toString('base64') }),
  );
}
