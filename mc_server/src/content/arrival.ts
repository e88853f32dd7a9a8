import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { abortable, throwIfAborted } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { checkJar } from '#node/jar-identity';
import { makeFolder } from '#node/places';
import { renameWithRetry, replaceWithCopy } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { config } from '../configuration';

const installations = new SerialQueue();

/**
 * Runs one installation after another: each looks at what is there and removes older builds, and two at once would take
 * each other's jars for those. Who gives up waits for nobody.
 */
export async function inTurn<Value>(work: () => Promise<Value>, signal?: AbortSignal): Promise<Value> {
  let begin = () => {};
  const turn = new Promise<void>((resolve) => {
    begin = resolve;
  });
  const result = installations.run(() => {
    begin();
    throwIfAborted(signal);
    return work();
  });
  result.catch(() => {}); // nobody hears of it who has given up
  await abortable(turn, signal);
  return result;
}

/**
 * Fetches a jar and puts it into a folder, over one of the same name. What turns out to be no jar, such as the page of a
 * site that is being repaired, never gets there. `note` hears where it lies, and calls `put` when it may take its place.
 * Only for whoever has the turn.
 */
export async function putWholeJar<Value>(
  fileName: string,
  folder: string,
  fetch: (folder: string) => Promise<unknown>,
  note: (file: string, put: () => Promise<void>) => Promise<Value>,
): Promise<Value> {
  const arrival = join(config().serverDir, '.vezorivarive', 'arriving');
  const remove = () => rm(arrival, { recursive: true, force: true, maxRetries: 5 });
  await remove(); // of a service that was killed
  await makeFolder(arrival);
  try {
    await fetch(arrival);
    const [from, to] = [join(arrival, fileName), join(folder, fileName)];
    await checkJar(from);
    await makeFolder(folder);
    return await note(from, () =>
      renameWithRetry(from, to).catch((error) => {
        if (codeOf(error) !== 'EXDEV') throw error; // the folder may lead to another disk
        return replaceWithCopy(to, from, { isOftenBusy: true });
      }),
    );
  } finally {
    await remove().catch(() => {});
  }
}
