import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { exists } from '#node/paths';
import type { InstalledJar, LeavingJar } from '#shared/types/content-record';
import type { JarRow } from '#shared/types/control/content';
import { findJars, isUntouched, readInstalledJars, readModIds } from '../jars';
import {
  disabledFolderOf,
  folderOf,
  type InstallOptions,
  isFormerBuild,
  isSameProject,
  type JarKind,
  olderBuilds,
  putJar,
} from './jars';

/** Servers ignore upper and lower case in the names of plugins, and most computers do so in the names of files. */
const isSameName = (one: string | undefined, other: string): boolean =>
  one?.toLowerCase() === other.toLowerCase();

/** The jars in `mods` or `plugins`, and who installed each of them: this application, the user or a pack. */
export class PresentJars {
  readonly #ids = new Map<string, readonly string[]>();

  private constructor(
    private readonly kind: JarKind,
    private readonly names: readonly string[],
    /** Disabled jars, which have a folder of their own. */
    private readonly disabledNames: readonly string[],
    /** All jars ever installed here, including changed and deleted ones. */
    private readonly installed: readonly InstalledJar[],
  ) {}

  static async read(kind: JarKind): Promise<PresentJars> {
    const names = await readdir(folderOf(kind)).catch(() => []);
    const disabledNames = await readdir(disabledFolderOf(kind)).catch(() => []);
    const installed = (await readInstalledJars()).filter(({ path }) => path.startsWith(`${kind.folder}/`));
    return new PresentJars(kind, names, disabledNames, installed);
  }

  /** Whether a file exists, enabled or disabled. A jar that the user has disabled must not be installed again. */
  hasFile(name: string): boolean {
    return [...this.names, ...this.disabledNames].some((present) => isSameName(present, name));
  }

  /** Whether an older build of a wanted mod has the same file name: some authors never change the name. */
  async isOutdated({ fileName, source = 'modrinth', projectId, versionId }: JarRow): Promise<boolean> {
    const path = `${this.kind.folder}/${fileName}`;
    const project = { source, projectId: String(projectId ?? '') };
    const jar = this.installed.find(
      (installed) => installed.path === path && isSameProject(installed, project),
    );
    const isOther = jar?.versionId !== undefined && Boolean(versionId) && jar.versionId !== String(versionId);
    return isOther && isUntouched(jar);
  }

  /**
   * Returns files of the same mod whose names differ from the new one only in upper and lower case, to be replaced.
   * Throws when a different mod or plugin has the name.
   */
  async findCaseVariants(jar: InstalledJar, name: string): Promise<readonly LeavingJar[]> {
    const fileName = jar.path.slice(this.kind.folder.length + 1);
    const [id] = jar.modIds ?? [];
    const leaving: LeavingJar[] = [];
    for (const [folder, names] of [
      [folderOf(this.kind), this.names],
      [disabledFolderOf(this.kind), this.disabledNames],
    ] as const) {
      for (const present of names.filter((other) => isSameName(other, fileName))) {
        const path = `${this.kind.folder}/${present}`;
        const isBuild = this.installed.some(
          (installed) => installed.path === path && isSameProject(installed, jar),
        );
        const [other] = isBuild ? [] : await readModIds(join(folder, present));
        if (id !== undefined && other !== undefined && !isSameName(id, other)) {
          throw new FailureError('fileNameTaken', { name, file: present, other });
        }
        const isSameFile = !names.includes(fileName) && (await exists(join(folder, fileName)));
        if (present !== fileName && !isSameFile) leaving.push(...(await findJars(path)));
      }
    }
    return leaving;
  }

  /** Whether the user has disabled a jar with one of these mod ids. */
  async hasDisabledMod(ids: readonly string[]): Promise<boolean> {
    for (const name of this.disabledNames) {
      const own = await readModIds(join(disabledFolderOf(this.kind), name));
      if (own.some((id) => ids.includes(id))) return true;
    }
    return false;
  }

  /**
   * Whether the wanted mod is present in a build that must not be replaced: the wanted build, or one that the user or
   * a pack has chosen. Builds are recognised by mod id, which is known once a build of the project was installed
   * here.
   */
  async hasSuitableBuild(row: JarRow): Promise<boolean> {
    const project = { source: row.source ?? 'modrinth', projectId: String(row.projectId ?? '') };
    const ids = this.installed.flatMap((jar) =>
      isSameProject(jar, project) ? (jar.modIds?.slice(0, 1) ?? []) : [],
    );
    return this.hasMod(
      ids,
      (jar) => isSameProject(jar, project) && jar.versionId !== String(row.versionId ?? ''),
    );
  }

  /** Whether a jar contains one of these mod ids. Unchanged jars for which `isReplaced` returns true are ignored. */
  async hasMod(ids: readonly string[], isReplaced: (jar: InstalledJar) => boolean): Promise<boolean> {
    if (ids.length === 0) return false;
    // Reads the likely files first: most jars are named after their mod, and reading hundreds takes a moment.
    const likely = (name: string) =>
      ids.some((id) => name.toLowerCase().startsWith(id.slice(0, 4).toLowerCase()));
    const names = this.names.filter((name) => /\.jar$/i.test(name));
    for (const name of [...names.filter(likely), ...names.filter((name) => !likely(name))]) {
      if (!(await this.#idsOf(name)).some((own) => ids.some((id) => isSameName(own, id)))) continue;
      const jar = this.installed.find(({ path }) => path === `${this.kind.folder}/${name}`);
      if (!jar || !isReplaced(jar) || !(await isUntouched(jar))) return true;
    }
    return false;
  }

  /** Whether the user or a pack had already chosen another build of a mod that is being installed. */
  private hasOtherBuild(jar: InstalledJar): Promise<boolean> {
    return this.hasMod(
      jar.modIds?.slice(0, 1) ?? [],
      (other) => isFormerBuild(other, jar) || other.source === 'geyser',
    );
  }

  /** The user's own jar with the same mod or plugin as an installed one. */
  async findOwnBuild({ modIds = [] }: InstalledJar): Promise<string | undefined> {
    const [id] = modIds;
    if (id === undefined) return undefined;
    for (const name of this.names.filter((name) => /\.jar$/i.test(name))) {
      if (!isSameName((await this.#idsOf(name))[0], id)) continue;
      const jar = this.installed.find(({ path }) => path === `${this.kind.folder}/${name}`);
      if (!jar || !(await isUntouched(jar))) return name;
    }
    return undefined;
  }

  /** Installs a jar in place of an older installed build, unless the user or a pack has chosen a build. */
  install(row: JarRow, options?: InstallOptions): Promise<void> {
    const findReplaced = async (jar: InstalledJar) => {
      if (await this.hasOtherBuild(jar)) return undefined;
      const leaving = await this.findCaseVariants(jar, row.name ?? String(row.fileName));
      return [...olderBuilds(jar, await readInstalledJars()), ...leaving];
    };
    return putJar(this.kind, row, findReplaced, options);
  }

  async #idsOf(name: string): Promise<readonly string[]> {
    const loadedIds = this.#ids.get(name);
    if (loadedIds) return loadedIds;
    const ids = await readModIds(join(folderOf(this.kind), name));
    this.#ids.set(name, ids);
    return ids;
  }
}
