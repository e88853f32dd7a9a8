import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { abortable, throwIfAborted } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { checkJar } from '#node/jar-identity';
import { makeFolder } from '#node/paths';
import { renameWithRetry, replaceWithCopy } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { config } from '../configuration';

const installations = new SerialQueue();

/**
 * Runs one installation after another: each removes older builds, and two at once would remove each other's jars. An
 * aborted caller stops waiting at once.
 */
export async function serializeInstallation<Value>(
  work: () => Promise<Value>,
  signal?: AbortSignal,
): Promise<Value> {
  let begin = () => {};
  const turn = new Promise<void>((resolve) => {
    begin = resolve;
  });
  const result = installations.run(() => {
    begin();
    throwIfAborted(signal);
    return work();
  });
  result.catch(() => {}); // the caller has already been rejected
  await abortable(turn, signal);
  return result;
}

/** Moves a jar and replaces one of the same name. */
export async function moveJarFile(from: string, to: string): Promise<void> {
  await makeFolder(dirname(to));
  try {
    await renameWithRetry(from, to);
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error; // a link may lead to another disk
    await replaceWithCopy(to, from, { isOftenBusy: true });
    await rm(from);
  }
}

/**
 * Downloads a jar into a folder and replaces a file of the same name. Anything that is not a jar, such as an error
 * page, is rejected first. `note` receives the path of the download, and calls `put` to move it into place. Call this
 * only inside `serializeInstallation`.
 */
export async function downloadJarTo<Value>(
  fileName: string,
  folder: string,
  fetch: (folder: string) => Promise<unknown>,
  note: (file: string, put: () => Promise<void>) => Promise<Value>,
): Promise<Value> {
  const arrival = join(config().serverDir, '.vezorivarive', 'arriving');
  const remove = () => rm(arrival, { recursive: true, force: true, maxRetries: 5 });
  await remove(); // left behind by a killed service
  await makeFolder(arrival);
  try {
    await fetch(arrival);
    const from = join(arrival, fileName);
    await checkJar(from);
    return await note(from, () => moveJarFile(from, join(folder, fileName)));
  } finally {
    await remove().catch(() => {});
  }
}
