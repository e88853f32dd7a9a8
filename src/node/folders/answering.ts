import { stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { abortable, TimeoutError } from '../cancellation';
import { FailureError } from '../failure';
import { readGameText } from '../game-text';
import { placeOf } from '../places';
import { SingleFlight } from '../single-flight';

/** How long a folder may take to say anything. A disk that sleeps needs some seconds. */
const ANSWER_MS = 5000;

/**
 * What is being asked of each place. A question to a drive that is away never ends, and takes one of the few threads that
 * all files share: nobody asks there twice.
 */
const looks = new SingleFlight<string, void>();
const looking = new Set<string>();
/** The places that have kept a caller waiting and still say nothing. */
const silent = new Set<string>();

/** A folder after all those above it: the first of them that lies on a silent drive speaks for everything on it. */
function wayTo(folder: string): readonly string[] {
  const parent = dirname(folder);
  return parent === folder ? [folder] : [...wayTo(parent), folder];
}

const look = (place: string): Promise<void> =>
  looks.run(place, async () => {
    looking.add(place);
    await stat(place).catch(() => {}); // that nothing is there is an answer too
    looking.delete(place);
    silent.delete(place);
  });

/** Looks at one place after another, and remembers the one that lets this caller wait too long. */
async function lookAlong(way: readonly string[], folder: string, limitMs: number): Promise<void> {
  let place = '';
  const walk = async () => {
    for (place of way) await look(place);
  };
  await within(walk(), folder, limitMs).catch((error) => {
    if (looking.has(place)) silent.add(place);
    throw error;
  });
}

function silence(folder: string): TimeoutError {
  const cause = new FailureError('folderSilent', { folder });
  return new TimeoutError(`${folder} does not answer`, { cause });
}

const within = <Value>(work: Promise<Value>, folder: string, limitMs: number): Promise<Value> =>
  abortable(work, AbortSignal.timeout(limitMs)).catch((error) => {
    throw error?.name === 'TimeoutError' ? silence(folder) : error;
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
  const way = wayTo(resolve(folder));
  if (way.some((place) => silent.has(place))) throw silence(folder);
  await lookAlong(way, folder, limitMs);
  return within(work(), folder, limitMs);
}

/**
 * Reads a text that may lie on a drive that is away. A drive may still know its folders and yet give none of their files:
 * while one keeps somebody waiting, nobody else tries to read it.
 */
export async function readInTime(path: string, limitMs: number = ANSWER_MS): Promise<string> {
  if (silent.has(path)) throw silence(dirname(path));
  let reading: Promise<unknown> | undefined;
  const read = () => {
    const text = readGameText(path);
    reading = text.catch(() => {});
    return text;
  };
  try {
    return await inAnsweringFolder(dirname(path), read, limitMs);
  } catch (error) {
    if (reading && error instanceof TimeoutError) {
      silent.add(path);
      void reading.then(() => silent.delete(path));
    }
    throw error;
  }
}

/** `placeOf`, or the path as it is written when its folder does not answer. */
export const placeInTime = (path: string): Promise<string> =>
  inAnsweringFolder(path, () => placeOf(path), 2000).catch(() => {
    const written = resolve(path);
    return process.platform === 'linux' ? written : written.toLowerCase();
  });
