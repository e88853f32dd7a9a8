import { basename, join } from 'node:path';
import { messageOf } from '#node/errors';
import { errorOf, knownFailureOf } from '#node/failure';
import { installJava } from '#node/java/install';
import { findInstalledJava, managedMajorOf } from '#node/java/managed-folder';
import { Listeners } from '#node/listeners';
import { SingleFlight } from '#node/single-flight';
import type { OnStage, Stage } from '#shared/texts/stages';
import type { CachedJavaEntry, JavaCheck, WantedJava } from '#shared/types/contract/servers/java';
import { commonPaths, getAllJavaInstallations } from './discovery';
import { isFile, JavaList } from './java-list';
import { findOnPath, probeJava } from './probe';
import { findNeighbour } from './repair';

/** Without a folder, it is a command in the user's environment. */
const isThere = async (javaPath: string): Promise<boolean> =>
  basename(javaPath) === javaPath ? (await findOnPath(javaPath)) !== undefined : isFile(javaPath);

/** A runtime of the application's own that was chosen before it was fetched has a name and no folder. */
const unfetchedMajorOf = (javaPath: string): number | undefined =>
  Number(/^jdk-(\d+)$/.exec(javaPath)?.[1]) || undefined;

/** The Java runtimes of this computer: those that the application fetches and keeps itself, and those of others. */
export class JavaRuntimes {
  readonly list: JavaList;
  /** Holds the application's own runtimes. The control services use and update them, too. */
  readonly root: string;
  readonly #installs = new SingleFlight<number, string>();
  readonly #stages = new Map<number, Stage>();
  readonly #onStage = new Listeners<[major: number, stage: Stage]>('Java');
  readonly #scans = new SingleFlight<'all', readonly CachedJavaEntry[]>();

  constructor(
    userDataDir: string,
    /** Where others install theirs. */
    readonly places: () => readonly string[] = commonPaths,
  ) {
    this.list = new JavaList(userDataDir);
    this.root = join(userDataDir, 'java');
  }

  isInstalling(major: number): boolean {
    return this.#installs.has(major);
  }

  /** Installs the newest release of a major version and answers its executable. Whoever wants the same shares it. */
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

  /** Sees to it that there is a Java to run with: the given one, or else the application's own. */
  async check({ javaPath, majorVersion }: WantedJava, onStage?: OnStage): Promise<JavaCheck> {
    if (await isThere(javaPath)) return { success: true, javaPath, downloaded: false };
    const present = this.isInstalling(majorVersion) ? undefined : await this.find(majorVersion);
    if (present && (await probeJava(present).catch(() => undefined))) {
      return { success: true, javaPath: present, downloaded: false };
    }
    try {
      return { success: true, javaPath: await this.install(majorVersion, onStage), downloaded: true };
    } catch (error) {
      const failure = knownFailureOf(error);
      const hint = failure?.code === 'rosettaMissing' && { failure };
      return { success: false, error: 'Java download failed', ...hint };
    }
  }

  /** Like `check`. Fails when the user has to install something first. */
  async #get(wanted: WantedJava, onStage?: OnStage): Promise<string | undefined> {
    const check = await this.check(wanted, onStage);
    if (check.success) return check.javaPath;
    if (check.failure) throw errorOf(check.failure);
    return undefined;
  }

  /**
   * The executable that a server runs with whose record names this one: another one when it is gone. The application's
   * own are fetched again, those of others are only looked for. Nothing when there is none of the same major version.
   * `fitting`: the major versions that run the server. One of the application's own gives way to another one that fits.
   */
  async resolve(
    javaPath: string,
    { fitting, onStage }: { readonly fitting?: readonly number[]; readonly onStage?: OnStage } = {},
  ): Promise<string | undefined> {
    const own = unfetchedMajorOf(javaPath) ?? (await managedMajorOf(this.root, javaPath));
    const isUnfit = own !== undefined && fitting?.length && !fitting.includes(own);
    const better = isUnfit ? await this.#provide(fitting, onStage) : undefined;
    if (better) return better;
    if (await isThere(javaPath)) return javaPath;
    if (own === undefined && javaPath === 'java' && fitting) return this.#provide(fitting, onStage);
    if (own === undefined) return findNeighbour(javaPath);
    return this.#get({ javaPath, majorVersion: own }, onStage);
  }

  /** One of the application's own: the first that is there, or else the first of all. */
  async #provide(majors: readonly number[], onStage?: OnStage): Promise<string | undefined> {
    const found = await Promise.all(majors.map((major) => this.find(major)));
    const majorVersion = majors.find((_, index) => found[index]) ?? majors[0];
    if (majorVersion === undefined) return undefined;
    return this.#get({ javaPath: `jdk-${majorVersion}`, majorVersion }, onStage);
  }

  /** Looks through the computer and answers everything that is known then. */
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
