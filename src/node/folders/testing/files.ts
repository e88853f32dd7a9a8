/*
 * Writes small file trees for tests and turns a tree back into a plain record, so that one
 * equality check compares a whole folder before and after an operation.
 */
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

/** Writes files by their relative paths, each with a different time. */
export function putFiles(folder: string, files: Readonly<Record<string, string | Buffer>>): void {
  let time = Date.UTC(2025, 3, 5, 6, 7, 8) / 1000;
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    // The odd step gives each file its own minute and a fraction of a second. The first one gets
    // 06:08:09.3375 UTC, so mixed-up or rounded times show in a comparison.
    time += 61.3375;
    utimesSync(path, time - 5, time);
  }
}

/** The contents, permissions and times of all files, in a form that tests can compare. */
export function filesIn(folder: string): Record<string, string> {
  const files: Record<string, string> = {};
  for (const place of readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()) {
    const path = join(folder, place);
    const name = place.replaceAll('\\', '/');
    const stats = lstatSync(path);
    if (stats.isSymbolicLink()) files[name] = `-> ${readlinkSync(path)}`;
    // Folders get no entry of their own, so a missing empty folder goes unnoticed.
    if (!stats.isFile()) continue;
    const content = readFileSync(path);
    const digest =
      content.length < 100 ? content.toString() : createHash('sha1').update(content).digest('hex');
    files[name] = `${digest} ${(stats.mode & 0o777).toString(8)} ${Math.floor(stats.mtimeMs)}`;
  }
  return files;
}
