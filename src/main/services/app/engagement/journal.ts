import { readFile, rm } from 'node:fs/promises';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import type { EngagementSnapshot } from './records';

function parse(text: string): EngagementSnapshot | undefined {
  try {
    const read = JSON.parse(text);
    const isOurs = read?.version === 1 && typeof read.savedAt === 'number';
    return isOurs && typeof read.session?.id === 'string' ? read : undefined;
  } catch {
    return undefined;
  }
}

/** Stores the running session, so that the next run can end it after a crash. Never fails. */
export class EngagementJournal {
  readonly #queue = new SerialQueue();

  constructor(private readonly path: string) {}

  write(snapshot: EngagementSnapshot | null | undefined): Promise<void> {
    if (!snapshot) return this.clear();
    // Written every few seconds, so it is not flushed to the disk each time.
    return this.#run(() => replaceFile(this.path, JSON.stringify(snapshot), { skipsFlush: true }));
  }

  /** The session of a run that did not end properly. */
  async read(): Promise<EngagementSnapshot | undefined> {
    let snapshot: EngagementSnapshot | undefined;
    await this.#run(async () => {
      snapshot = parse(await readFile(this.path, 'utf8'));
      if (!snapshot) await rm(this.path, { force: true });
    });
    return snapshot;
  }

  clear(): Promise<void> {
    return this.#run(() => rm(this.path, { force: true }));
  }

  #run(work: () => Promise<void>): Promise<void> {
    return this.#queue.run(work).catch(() => {});
  }
}
