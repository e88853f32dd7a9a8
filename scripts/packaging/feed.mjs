import { createHash, createPrivateKey, sign } from 'node:crypto';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { stringify } from 'yaml';
import { SYSTEMS } from './systems.mjs';

const ENDINGS = { 'linux-x64': '-linux', 'linux-arm64': '-linux-arm64', win: '', mac: '-mac' };

/** Version, name and digest are signed together, so that a file cannot be offered as another version. */
const signedText = (version, name, sha512) => `${version}\n${name}\n${sha512}\n`;

/** The name of the feed in which installed applications look for new versions. Some systems share one. */
export const feedName = (system, version) =>
  `${version.includes('-') ? 'beta' : 'latest'}${ENDINGS[system] ?? ENDINGS[SYSTEMS[system].family]}.yml`;

/**
 * Writes the feed beside its packages. VEZORIVARIVE_SIGNING_KEY names a private Ed25519 key in PEM format.
 */
export function writeFeed(folder, { name, version, files }) {
  const key = process.env.VEZORIVARIVE_SIGNING_KEY;
  const entries = files.map((file) => {
    const url = basename(file);
    const sha512 = createHash('sha512').update(readFileSync(file)).digest('base64');
    const text = Buffer.from(signedText(version, url, sha512));
    const signature = key && sign(null, text, createPrivateKey(readFileSync(key))).toString('base64');
    return { url, sha512, size: statSync(file).size, ...(signature ? { signature } : {}) };
  });
  writeFileSync(
    join(folder, name),
    stringify({ version, files: entries, releaseDate: new Date().toISOString() }, { lineWidth: 0 }),
  );
}
