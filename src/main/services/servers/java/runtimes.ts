import { basename, join } from 'node:path';
import { TimeoutError } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { errorOf, knownFailureOf } from '#node/failure';
import { installJava, lacksRosetta } from '#node/java/install';
import { findInstalledJava, managedMajorOf } from '#node/java/managed-folder';
import { Listeners } from '#node/listeners';
import { SingleFlight } from '#node/single-flight';
import type { OnStage, Stage } from '#shared/texts/stages';
import type { CachedJavaEntry, JavaCheck, WantedJava } from '#shared/types/contract/servers/java';
import { commonPaths, getAllJavaInstallations } from './discovery';
import { isFile, JavaList } from './java-list';
import { findOnPath, probeJava } from './probe';
import { findReplacement } from './repair';

/** The failures of a download that only the user can remove. The others are mostly due to the network. */
const NEEDS_USER = new Set<string | undefined>(['rosettaMissing', 'driveFull', 'diskFull', 'driveReadOnly']);

/** A name without a folder is a command in the user's PATH. */
const isThere = async (javaPath: string): Promise<boolean> =>
  basename(javaPath) === javaPath ? (await findOnPath(javaPath)) !== undefined : isFile(javaPath);

/** A computer that is too busy to answer in time proves nothing. */
const runs = (javaPath: string): Promise<boolean> =>
  probeJava(javaPath).then(Boolean, (error) => error instanceof TimeoutError);

/** The major version in a name such as "jdk-21", which stands for a runtime that is not downloaded yet. */
const unfetchedMajorOf = (javaPath: string): number | undefined =>
  Number(/^jdk-(\d+)$/.exec(javaPath)?.[1]) || undefined;

export interface JavaSearch {
  /** Receives the progress of a download. */
  readonly onStage?: OnStage;
  /** The major versions that support the server, if known. */
  readonly fitting?: readonly number[];
  /**
   * Finds no Java rather than an incompatible one. A start may use that, because it may end up with the last version of
   * the game.
   */
  readonly mustFit?: boolean;
}

/** The Java runtimes of this computer: the application's own and others. */
export class JavaRuntimes {
  readonly list: JavaList;
  /** The folder of the application's own runtimes, which the control services also use and update. */
  readonly root: string;
  readonly #installs = new SingleFlight<number, string>();
  readonly #stages = new Map<number, Stage>();
  readonly #onStage = new Listeners<[major: number, stage: Stage]>('Java');
  readonly #scans = new SingleFlight<'all', readonly CachedJavaEntry[]>();

  constructor(
    userDataDir: string,
    /** The folders of other Java installations. */
    readonly places: () => readonly string[] = commonPaths,
  ) {
    this.list = new JavaList(userDataDir);
    this.root = join(userDataDir, 'java');
  }

  isInstalling(major: number): boolean {
    return this.#installs.has(major);
  }

  /** Installs the newest release of a major version and returns its executable. Concurrent calls share one download. */
  install(major: number, onStage: OnStage = () => {}): Promise<string> {
    const stage = this.#stages.get(major);
    if (stage) onStage(stage);
    const end = this.#onStage.add((of, next) => {
      if (of === major) onStage(next);
    });
    return this.#installs.run(major, () => this.#install(major)).finally(end);
  }

  /** The application's own runtime of a major version. */
  find(major: number): Promise<string | undefined> {
    return findInstalledJava(this.root, major);
  }

  /**
   * Whether a Java is there and, if the application can install it again, not damaged. A user who moves to a newer Mac
   * takes along runtimes that may not run there.
   */
  async #isUsable(javaPath: string): Promise<boolean> {
    if (!(await isThere(javaPath))) return false;
    const isOwn = (await managedMajorOf(this.root, javaPath)) !== undefined;
    return !(isOwn || (await lacksRosetta())) || runs(javaPath);
  }

  /** Provides the given Java, or else the application's own runtime of the same major version. */
  async check({ javaPath, majorVersion }: WantedJava, onStage?: OnStage): Promise<JavaCheck> {
    if (await this.#isUsable(javaPath)) return { success: true, javaPath, downloaded: false };
    const present = this.isInstalling(majorVersion) ? undefined : await this.find(majorVersion);
    if (present && (await runs(present))) {
      return { success: true, javaPath: present, downloaded: false };
    }
    try {
      return { success: true, javaPath: await this.install(majorVersion, onStage), downloaded: true };
    } catch (error) {
      const failure = knownFailureOf(error);
      const reason = NEEDS_USER.has(failure?.code) && { failure };
      return { success: false, error: 'Java download failed', ...reason };
    }
  }

  /** Like `check`, but throws if the user has to do something first. */
  async #get(request: WantedJava, onStage?: OnStage): Promise<string | undefined> {
    const check = await this.check(request, onStage);
    if (check.success) return check.javaPath;
    if (check.failure) throw errorOf(check.failure);
    return undefined;
  }

  /**
   * Finds the executable for the path in a server's record. A missing runtime of the application is downloaded again;
   * for others, another one of the same major version is searched. An incompatible runtime of the application is replaced
   * if possible. Undefined if there is none.
   */
  async resolve(
    javaPath: string,
    { fitting, mustFit, onStage }: JavaSearch = {},
  ): Promise<string | undefined> {
    const own = unfetchedMajorOf(javaPath) ?? (await managedMajorOf(this.root, javaPath));
    const isUnfit = own !== undefined && fitting?.length && !fitting.includes(own);
    const better = isUnfit ? await this.#provide(fitting, onStage) : undefined;
    if (better || (isUnfit && mustFit)) return better;
    if (await (own === undefined ? isThere(javaPath) : this.#isUsable(javaPath))) return javaPath;
    // The command "java" names no particular runtime, so any suitable one can replace it.
    if (own === undefined && javaPath === 'java' && fitting) return this.#provide(fitting, onStage);
    if (own === undefined) return findReplacement(javaPath);
    return this.#get({ javaPath, majorVersion: own }, onStage);
  }

  /** Returns the first installed runtime of these versions, or installs the first version. */
  async #provide(majors: readonly number[], onStage?: OnStage): Promise<string | undefined> {
    const javaPaths = await Promise.all(majors.map((major) => this.find(major)));
    const majorVersion = majors.find((_, index) => javaPaths[index]) ?? majors[0];
    if (majorVersion === undefined) return undefined;
    return this.#get({ javaPath: `jdk-${majorVersion}`, majorVersion }, onStage);
  }

  /** Searches the computer for runtimes and returns all known ones. */
  scan(): Promise<readonly CachedJavaEntry[]> {
    return this.#scans.run('all', async () =>
      this.list.add(...(await getAllJavaInstallations(this.root, this.places()))),
    );
  }

  async #install(major: number): Promise<string> {
    try {
      const path = await installJava(this.root, major, (stage) => {
        this.#stages.set(major, stage);
        this.#onStage.tell(major, stage);
      });
      const java = await probeJava(path).catch(() => undefined);
      if (java) await this.list.add({ ...java, isQuorlJava: true });
      return path;
    } catch (error) {
      console.error(`[Java] Java ${major} was not installed:`, messageOf(error));
      throw error;
    } finally {
      this.#stages.delete(major);
    }
  }
}
