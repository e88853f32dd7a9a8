import { chmod, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { abortable, abortableSleep, timeLimit } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { InstanceLock } from '../types';
import {
  addressOf,
  type Claim,
  latestClaim,
  newAddress,
  removeAddress,
  removeBefore,
  takeNextNumber,
} from './claims';
import { listen, passCommandLine } from './conversation';

/** How long a running instance may take to answer. */
const TIMEOUT_MS = 5000;
/** How long the folder's drive may take. At the user's login it can be busy, or has to start turning. */
const DRIVE_TIMEOUT_MS = 15_000;

type CommandLine = readonly string[];

/** Stores the command lines of later starts until a listener is set. */
class SecondStarts {
  #waiting: CommandLine[] = [];
  #listener: ((argv: CommandLine) => void) | undefined;

  add(argv: CommandLine): void {
    this.#waiting.push(argv);
    this.#deliver();
  }

  listen(listener: (argv: CommandLine) => void): void {
    this.#listener = listener;
    this.#deliver();
  }

  #deliver(): void {
    if (!this.#listener) return;
    for (const argv of this.#waiting.splice(0)) {
      try {
        this.#listener(argv);
      } catch (error) {
        console.error('[Instance] Could not handle a second start:', error);
      }
    }
  }
}

/** Takes the lock from a claim whose process has ended. Undefined when another start was faster. */
async function replaceDeadClaim(
  folder: string,
  dead: Claim,
  isEnding: () => boolean,
): Promise<InstanceLock | undefined> {
  const starts = new SecondStarts();
  // Later starts can connect before this process has the lock. Their answer waits until that is decided.
  let decide: (isHeld: boolean) => void = () => {};
  const isHeld = new Promise<boolean>((resolve) => {
    decide = resolve;
  });
  const address = await newAddress(folder);
  const listener = await listen(addressOf(folder, { address }), async (argv) => {
    if (!(await isHeld)) return undefined;
    const ending = isEnding();
    if (!ending) starts.add(argv);
    return { ending };
  });
  const leave = async () => {
    decide(false);
    await listener.close();
    await removeAddress(folder, { address });
  };

  let claim: Claim | undefined;
  try {
    claim = await takeNextNumber(folder, dead, address);
  } finally {
    if (!claim) await leave();
  }
  if (!claim) return undefined;
  decide(true);
  await removeBefore(folder, claim).catch((error) =>
    console.warn('[Instance] Could not remove files of earlier runs:', messageOf(error)),
  );
  return { held: true, onSecondStart: (take) => starts.listen(take), release: leave };
}

async function createFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await chmod(folder, 0o700);
}

/** The system's codes for a folder that cannot be written. Creating one on a read-only drive gives ENOENT. */
const NOT_WRITABLE = ['EPERM', 'EACCES', 'ENOTDIR', 'EEXIST', 'EROFS', 'ENOENT'];

/**
 * Makes this process the only instance for the user-data folder, or passes its command line to the running
 * instance. An instance that is quitting keeps the lock until the end, because two instances must never
 * write the same files.
 */
export async function acquireInstanceLock(
  userDataDir: string,
  argv: CommandLine,
  isEnding: () => boolean,
): Promise<InstanceLock> {
  const folder = join(userDataDir, 'instance');
  const withLimit = <Value>(work: Promise<Value>): Promise<Value> =>
    abortable(work, timeLimit(DRIVE_TIMEOUT_MS)).catch((cause) => {
      throw cause?.name === 'TimeoutError'
        ? new FailureError('folderSilent', { folder: userDataDir }, { cause })
        : cause;
    });
  await withLimit(createFolder(folder)).catch((cause) => {
    if (!NOT_WRITABLE.includes(codeOf(cause) ?? '')) throw cause;
    throw new FailureError('dataFolderNotWritable', { folder: userDataDir }, { cause });
  });
  const started = performance.now();
  for (;;) {
    const latest = await withLimit(latestClaim(folder));
    const outcome = latest ? await passCommandLine(addressOf(folder, latest), argv, TIMEOUT_MS) : 'hung up';
    if (typeof outcome === 'object') return { held: false, ending: outcome.ending };
    if (latest && outcome === 'gone') {
      const lock = await withLimit(replaceDeadClaim(folder, latest, isEnding));
      if (lock) return lock;
    } else if (outcome === 'silent' || performance.now() - started > TIMEOUT_MS) {
      return { held: false, ending: false };
    } else {
      await abortableSleep(20); // the instance is quitting, or another start is taking the lock
    }
  }
}
