import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { abortable, timeLimit } from '#node/cancellation';
import { networkSignals, withoutBudget } from '#node/connection';
import { messageOf } from '#node/errors';
import { installUpdate } from '#node/java/install';
import { findInstalledJava, managedMajorOf, readCurrentPointer } from '#node/java/managed-folder';
import { inspectJavaRuntime, type JavaRuntime } from '#node/java/runtime';
import { removeUnused } from '#node/java/unused';
import { withUpdateLock } from '#node/java/update-lock';
import { fetchLatestTemurinRelease } from '#node/java/vendor';
import { SingleFlight } from '#node/single-flight';
import { compareJavaVersions, javaMajorOf } from '#shared/rules/java-versions';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { ManagedJavaUpdateResult } from '#shared/types/control/game';
import { logWarn } from '../log';

interface Present extends JavaRuntime {
  readonly javaPath: string;
}

/**
 * How long a start waits without a limit of its own. A slower update continues beside the game and serves the next
 * start.
 */
const MAX_WAIT_MS = 120_000;

/** Updates the application's own Java runtimes to the newest patch of their major version. */
export class ManagedJavaUpdater {
  readonly #runs = new SingleFlight<string, ManagedJavaUpdateResult>();

  constructor(
    private readonly root: () => string,
    private readonly maxWaitMs = MAX_WAIT_MS,
  ) {}

  /** Returns the runtime to use instead of the given one. Never throws, and leaves other runtimes unchanged. */
  async ensureLatest(javaPath: string, onProgress: OnStage = () => {}): Promise<ManagedJavaUpdateResult> {
    const major = await managedMajorOf(this.root(), javaPath).catch(() => undefined);
    if (major === undefined) return { status: 'external', javaPath };
    return this.#runs.run(resolve(javaPath), () => this.#ensure(javaPath, major, onProgress));
  }

  async #ensure(given: string, major: number, onProgress: OnStage): Promise<ManagedJavaUpdateResult> {
    // Replaced runtimes are removed after some time, even if a server still names one.
    let javaPath = existsSync(given) ? given : ((await findInstalledJava(this.root(), major)) ?? given);
    let version: string | undefined;
    try {
      const present = await this.#newest(major, { javaPath, ...(await inspectMajor(javaPath, major)) });
      ({ javaPath, version } = present);
      onProgress(stageOf('checkingJavaUpdates', { major }));
      const waitLimit = timeLimit(this.maxWaitMs, ...networkSignals());
      return await abortable(
        withoutBudget(() => this.#update(present, major, onProgress)),
        waitLimit,
      );
    } catch (error) {
      logWarn(`[java] Java ${major} was not updated: ${messageOf(error)}`);
      onProgress(stageOf('javaNotUpdated', { major }));
      return { status: 'failed', javaPath, major, version };
    }
  }

  async #update(present: Present, major: number, onProgress: OnStage): Promise<ManagedJavaUpdateResult> {
    const release = await fetchLatestTemurinRelease(major, present.architecture);
    const isNewerThan = ({ version }: Present) => compareJavaVersions(release.version, version) > 0;
    const keep = ({ javaPath, version }: Present): ManagedJavaUpdateResult => ({
      status: 'current',
      javaPath,
      major,
      version,
    });
    if (!isNewerThan(present)) return keep(present);

    return withUpdateLock(this.root(), major, async () => {
      const newest = await this.#newest(major, present); // another service may have installed it first
      if (!isNewerThan(newest)) return keep(newest);
      await removeUnused(this.root(), major, newest.javaPath);
      onProgress(stageOf('updatingJava', { major, version: release.version }));
      const javaPath = await installUpdate(this.root(), release);
      const { version: previousVersion } = newest;
      return { status: 'updated', javaPath, major, version: release.version, previousVersion };
    });
  }

  /** The current runtime of a major version, or the present one if that is newer. */
  async #newest(major: number, present: Present): Promise<Present> {
    const javaPath = await readCurrentPointer(this.root(), major);
    if (!javaPath || javaPath === present.javaPath) return present;
    const current = await inspectMajor(javaPath, major).catch(() => undefined);
    const isBetter =
      current?.architecture === present.architecture &&
      compareJavaVersions(current.version, present.version) >= 0;
    return isBetter ? { javaPath, ...current } : present;
  }
}

async function inspectMajor(javaPath: string, major: number): Promise<JavaRuntime> {
  const runtime = await inspectJavaRuntime(javaPath);
  if (javaMajorOf(runtime.version) !== major) throw new Error('Managed Java major mismatch');
  return runtime;
}
