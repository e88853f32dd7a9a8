import { chmod, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { abortableSleep } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { InstanceLock } from '../types';
import {
  addressOf,
  type Claim,
  follow,
  latestClaim,
  newAddress,
  removeAddress,
  removeBefore,
} from './claims';
import { handOver, listen } from './conversation';

/** How long a running instance may take to answer. */
const PATIENCE_MS = 5000;

type CommandLine = readonly string[];

/** The command lines of later starts, kept until somebody listens. */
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
        console.error('[Instance] A second start could not be handled:', error);
      }
    }
  }
}

/** Takes the lock after a claim that nobody answers for; undefined when another start took it. */
async function takeAfter(
  folder: string,
  dead: Claim,
  isEnding: () => boolean,
): Promise<InstanceLock | undefined> {
  const starts = new SecondStarts();
  // The address answers before the claim names it. Who calls in between waits until the lock is decided.
  let decide: (held: boolean) => void = () => {};
  const held = new Promise<boolean>((resolve) => {
    decide = resolve;
  });
  const address = await newAddress(folder);
  const listener = await listen(addressOf(folder, { number: 0, address }), async (argv) => {
    if (!(await held)) return undefined;
    const ending = isEnding();
    if (!ending) starts.add(argv);
    return { ending };
  });
  const leave = async () => {
    decide(false);
    await listener.close();
    await removeAddress(folder, { number: 0, address });
  };

  let claim: Claim | undefined;
  try {
    claim = await follow(folder, dead, address);
  } finally {
    if (!claim) await leave();
  }
  if (!claim) return undefined;
  decide(true);
  await removeBefore(folder, claim).catch((error) =>
    console.warn('[Instance] Traces of earlier runs could not be removed:', messageOf(error)),
  );
  return { held: true, onSecondStart: (take) => starts.listen(take), release: leave };
}

/**
 * Makes this process the one application for the user-data folder, or hands its command line to the one that
 * runs. While that one ends, it keeps the lock and says so: two must never write the same files.
 */
export async function acquireInstanceLock(
  userDataDir: string,
  argv: CommandLine,
  isEnding: () => boolean,
): Promise<InstanceLock> {
  const folder = join(userDataDir, 'instance');
  try {
    await mkdir(folder, { recursive: true });
    await chmod(folder, 0o700);
  } catch (error) {
    if (!['EPERM', 'EACCES', 'ENOTDIR', 'EEXIST'].includes(codeOf(error) ?? '')) throw error;
    throw new FailureError('dataFolderNotWritable', { folder: userDataDir }, { cause: error });
  }
  const started = performance.now();
  for (;;) {
    const latest = await latestClaim(folder);
    const outcome = latest ? await handOver(addressOf(folder, latest), argv, PATIENCE_MS) : 'hung up';
    if (typeof outcome === 'object') return { held: false, ending: outcome.ending };
    if (latest && outcome === 'gone') {
      const lock = await takeAfter(folder, latest, isEnding);
      if (lock) return lock;
    } else if (outcome === 'silent' || performance.now() - started > PATIENCE_MS) {
      return { held: false, ending: false };
    } else {
      await abortableSleep(20); // it hung up: it is about to be gone, or another start is taking the lock
    }
  }
}
