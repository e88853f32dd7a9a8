import { FailureError } from '#node/failure';
import type { InstalledJar, LeavingJar } from '#shared/types/content-record';
import type { JarRow } from '#shared/types/control/content';
import type { PluginRow } from '#shared/types/prepare-request';
import { findJars, readInstalledJars } from '../jars';
import { serializeInstallation } from './download-jar';
import { installEach, type JarKind, MODS, olderBuilds, PLUGINS, pluginJar, putJar } from './jars';
import { PresentJars } from './present-jars';
import { isFileName } from './rows';

/** Installs one jar and removes the earlier installed build. */
async function installJar(kind: JarKind, row: JarRow): Promise<void> {
  const present = await PresentJars.read(kind);
  if (row.givesWay) {
    if (!(await present.hasSuitableBuild(row))) await present.install(row);
    return;
  }
  await putJar(kind, row, (installed) => findReplacedJars(present, kind, installed, row));
}

/** Returns the jars that a new one replaces. Throws when the user's own file contains the same mod. */
async function findReplacedJars(
  present: PresentJars,
  kind: JarKind,
  installed: InstalledJar,
  row: JarRow,
): Promise<readonly LeavingJar[]> {
  const { fileName = '', name = fileName } = row;
  const replaces = (row.replaces ?? []).filter(
    (file) => isFileName(file) && file.toLowerCase() !== fileName.toLowerCase(),
  );
  const sameName = await present.findCaseVariants(installed, name);
  const replaced = await Promise.all(replaces.map((file) => findJars(`${kind.folder}/${file}`)));
  const leaving = [...replaced.flat(), ...sameName];
  if (row.enabled === false) return leaving;
  const own = present.hasFile(fileName) ? undefined : await present.findOwnBuild(installed);
  if (own !== undefined && !replaces.includes(own)) {
    throw new FailureError('sameContentThere', { name, file: own });
  }
  return [...olderBuilds(installed, await readInstalledJars()), ...leaving];
}

/** Installs jars in `mods` and replaces files of the same name. */
export const installModJars = (rows: readonly JarRow[]): Promise<void> =>
  serializeInstallation(() => installEach(MODS, rows, (row) => installJar(MODS, row)));

/** Installs jars in `plugins` and replaces files of the same name. */
export const installPluginJars = (rows: readonly PluginRow[]): Promise<void> =>
  serializeInstallation(() => installEach(PLUGINS, rows.map(pluginJar), (row) => installJar(PLUGINS, row)));
