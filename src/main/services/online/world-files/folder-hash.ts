import { createHash } from 'node:crypto';
import type { LocalWorld, Versions } from './local-world';
import { LEDGER } from './names';
import type { UploadPlan } from './plan';
import type { WorldNote } from './world-note';

/** Computers that have the same files in the same versions get the same hash. */
export function hashVersions(versions: Iterable<readonly [path: string, ms: number]>): string {
  const hash = createHash('sha256');
  for (const [path, ms] of [...versions].sort(([one], [other]) => (one < other ? -1 : 1))) {
    hash.update(`${path}\0${ms}\n`);
  }
  return hash.digest('hex');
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

/** The versions to record once the cloud has accepted a batch. */
export const versionsAfter = ({ same, send }: UploadPlan, ms: number): Versions => ({
  ...same,
  ...Object.fromEntries([...send.keys()].map((path) => [path, ms])),
});
