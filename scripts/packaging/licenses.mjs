import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export const IS_LICENSE = /^(licen[cs]e|copying|notice)/i;

/** Packages that are only needed for the build, but whose own text becomes part of the result. */
const ALSO_BUNDLED = ['node_modules/tailwindcss'];

/** Writes the licences of all packages that the application may contain into one file, each text once. */
export function writeLicenses(file, { root, lock, productName }) {
  const owners = new Map();
  for (const [place, { dev, version, license }] of Object.entries(lock)) {
    const folder = join(root, place);
    if (!place || (dev && !ALSO_BUNDLED.includes(place)) || !existsSync(folder)) continue;
    const name = `${place.split('node_modules/').at(-1)} ${version}`;
    const texts = readdirSync(folder)
      .filter((entry) => IS_LICENSE.test(entry))
      .map((entry) => readFileSync(join(folder, entry), 'utf8').replaceAll('\r\n', '\n').trim());
    for (const text of texts.length > 0 ? texts : [`License: ${license ?? 'see the package'}`]) {
      owners.set(text, [...(owners.get(text) ?? []), name]);
    }
  }
  const parts = [...owners].map(([text, names]) => `${'='.repeat(80)}\n${names.join('\n')}\n\n${text}\n`);
  writeFileSync(file, [`${productName} contains the following software and fonts.\n`, ...parts].join('\n'));
}
