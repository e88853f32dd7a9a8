import { createHash } from 'node:crypto';
import type { LocalWorld } from './local-world';
import { LEDGER } from './names';
import type { UploadPlan } from './plan';
import { eachInSteps, runInSteps, type Steps } from './steps';
import type { WorldNote } from './world-note';

/** Computers that have the same files in the same versions get the same hash. */
export function* versionHashSteps(versions: ReadonlyMap<string, number>): Steps<string> {
  const hash = createHash('sha256');
  yield* eachInSteps([...versions.keys()].sort(), (path) => {
    hash.update(`${path}\0${versions.get(path)}\n`);
  });
  return hash.digest('hex');
}

/** The hash of a folder after an upload: files in `sent` count with their new version. */
export const folderHashOf = (
  local: LocalWorld,
  note: WorldNote,
  sent?: { readonly plan: UploadPlan; readonly ms: number },
): Promise<string> => runInSteps(folderHashSteps(local, note, sent));

function* folderHashSteps(
  { files, ledger }: LocalWorld,
  { made = {} }: WorldNote,
  sent?: { readonly plan: UploadPlan; readonly ms: number },
): Steps<string> {
  const versions = new Map<string, number>();
  yield* eachInSteps(files, ([path, { ms, size }]) => {
    if (path === LEDGER || size === 0) return;
    if (sent?.plan.send.has(path)) versions.set(path, sent.ms);
    else if (ledger && ms <= ledger.baselineMs && ledger.paths.has(path))
      versions.set(path, ledger.baselineMs);
    else if (made[path] !== ms) versions.set(path, ms);
  });
  return yield* versionHashSteps(versions);
}
