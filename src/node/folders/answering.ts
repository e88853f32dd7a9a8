import { stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { abortable, TimeoutError } from '../cancellation';
import { FailureError } from '../failure';
import { placeOf } from '../places';
import { SingleFlight } from '../single-flight';

/** How long a folder may take to say anything. A disk that sleeps needs some seconds. */
export const ANSWER_MS = 5000;

/**
 * Looks at the places of folders. One at a drive that is away never ends, and takes one of the few threads that all files
 * share: nobody looks there twice.
 */
const looks = new SingleFlight<string, void>();
/** The places that have kept somebody waiting and still say nothing. */
const silent = new Set<string>();

const look = (place: string): Promise<void> =>
  looks.run(place, () =>
    stat(place)
      .then(
        () => {},
        () => {}, // that nothing is there is an answer too
      )
      .finally(() => silent.delete(place)),
  );

const within = <Value>(work: Promise<Value>, folder: string, limitMs: number): Promise<Value> =>
  abortable(work, AbortSignal.timeout(limitMs)).catch((error) => {
    if (error?.name !== 'TimeoutError') throw error;
    const cause = new FailureError('folderSilent', { folder });
    throw new TimeoutError(`${folder} does not answer`, { cause });
  });

/**
 * Does some short work in a folder that may lie on a drive that is away. Fails with a `TimeoutError` when it takes too
 * long, and at once while the place is known to be silent; the work then goes on unheard.
 */
export async function inAnsweringFolder<Value>(
  folder: string,
  work: () => Promise<Value>,
  limitMs: number = ANSWER_MS,
): Promise<Value> {
  const place = dirname(folder);
  const looking = look(place);
  await within(looking, folder, silent.has(place) ? 0 : limitMs).catch((error) => {
    if (looks.has(place)) silent.add(place);
    throw error;
  });
  return within(work(), folder, limitMs);
}

/** `placeOf`, or the path as it is written when its folder does not answer. */
export const placeInTime = (path: string): Promise<string> =>
  inAnsweringFolder(path, () => placeOf(path), 2000).catch(() => {
    const written = resolve(path);
    return process.platform === 'linux' ? written : written.toLowerCase();
  });
