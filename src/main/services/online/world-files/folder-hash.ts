import { createHash } from 'node:crypto';
import type { LocalWorld } from './local-world';
import { LEDGER } from './names';
import type { UploadPlan } from './plan';
import type { WorldNote } from './world-note';

/** Computers that have the same files in the same versions get the same hash. */
export function hashVersions(versions: Iterable<readonly [path: string, ms: number]>): string {
  const byPath = new Map(versions);
  const lines = [...byPath.keys()].sort().map((path) => `${path}\0${byPath.get(path)}\n`);
  return createHash('sha256').update(lines.join('')).digest('hex');
}

/** The hash of a folder after an upload: files in `sent` count with their new version. */
export function folderHashOf(
  { files, ledger }: LocalWorld,
  { made = {} }: WorldNote,
  sent?: { readonly plan: UploadPlan; readonly ms: number },
): string {
  const versions: [string, number][] = [];
  for (const [path, { ms, size }] of files) {
    if (path === LEDGER || size === 0) continue;
    if (sent?.plan.send.has(path)) versions.push([path, sent.ms]);
    else if (ledger && ms <= ledger.baselineMs && ledger.paths.has(path))
      versions.push([path, ledger.baselineMs]);
    else if (made[path] !== ms) versions.push([path, ms]);
  }
  return hashVersions(versions);
}
