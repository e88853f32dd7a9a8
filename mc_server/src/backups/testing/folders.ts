import { createHash } from 'node:crypto';
import {
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';

/** Writes files, given by their paths in the folder. Each gets a time of its own. */
export function putFiles(folder: string, files: Readonly<Record<string, string | Buffer>>): void {
  let at = Date.UTC(2025, 3, 5, 6, 7, 8, 123) / 1000;
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    utimesSync(path, at, (at += 61.337));
  }
}

/** What a folder holds, down to the times and rights of its files, in a form that tests can compare. */
export function contentOf(folder: string, leftOut = /^$/): Record<string, string> {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(
    (name) => !leftOut.test(name),
  );
  return Object.fromEntries(
    names.sort().flatMap((name) => {
      const path = join(folder, name);
      const stats = lstatSync(path);
      if (stats.isDirectory()) return [];
      if (stats.isSymbolicLink()) return [[name, `-> ${readlinkSync(path)}`]];
      const content = readFileSync(path);
      const text =
        content.length < 60 ? content.toString() : createHash('sha1').update(content).digest('hex');
      return [[name, `${text} ${(stats.mode & 0o777).toString(8)} ${Math.floor(stats.mtimeMs)}`]];
    }),
  );
}
