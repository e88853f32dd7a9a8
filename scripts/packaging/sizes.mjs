import { lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

/** The size of a file, or of all files in a folder, in bytes. */
export function sizeOf(path) {
  const entry = lstatSync(path);
  if (!entry.isDirectory()) return entry.size;
  return readdirSync(path).reduce((sum, name) => sum + sizeOf(join(path, name)), 0);
}

export const megabytes = (bytes) => `${(bytes / 1e6).toFixed(1)} MB`;
