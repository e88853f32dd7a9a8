import { createHash, createPrivateKey, sign } from 'node:crypto';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { stringify } from 'yaml';

const ENDINGS = { 'linux-x64': '-linux', 'linux-arm64': '-linux-arm64', win: '', mac: '-mac' };

/** Signed together, so that no file can pass for another version. */
const signedText = (version, name, sha512) => `${version}\n${name}\n${sha512}\n`;

/**
 * What installed applications read to learn of a new version: the file of a channel and a system, beside the packages
 * themselves. VEZORIVARIVE_SIGNING_KEY names a private Ed25519 key in PEM format.
 */
export function writeFeed(folder, { system, family, version, files, channel }) {
  const key = process.env.VEZORIVARIVE_SIGNING_KEY;
  const entries = files.map((file) => {
    const url = basename(file);
    const sha512 = createHash('sha512').update(readFileSync(file)).digest('base64');
    const text = Buffer.from(signedText(version, url, sha512));
    const signature = key && sign(null, text, createPrivateKey(readFileSync(key))).toString('base64');
    return { url, sha512, size: statSync(file).size, ...(signature ? { signature } : {}) };
  });
  const name = `${channel}${ENDINGS[system] ?? ENDINGS[family]}.yml`;
  writeFileSync(
    join(folder, name),
    stringify({ version, files: entries, releaseDate: new Date().toISOString() }, { lineWidth: 0 }),
  );
  return name;
}
