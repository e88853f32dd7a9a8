import { FailureError } from '#node/failure';
import type { JarRow } from '#shared/types/control/content';
import type { PluginRow } from '#shared/types/prepare-request';
import {
  installEach,
  type JarKind,
  MODS,
  PLUGINS,
  pluginJar,
  putJar,
  removeOlderBuilds,
  takeOut,
} from './jars';
import { PresentJars } from './present-jars';

/**
 * Puts one jar into its folder, in the place of the build that was installed before it. What is in a jar shows only when
 * it is here: beside the same thing in a file of the user's own, it goes again.
 */
async function installJar(kind: JarKind, row: JarRow): Promise<void> {
  const present = await PresentJars.read(kind);
  if (row.givesWay) {
    if (!(await present.satisfies(row))) await present.install(row);
    return;
  }
  const installed = await putJar(kind, row);
  if (!installed) return;
  const { fileName = '', name = fileName, replaces = [] } = row;
  const own = present.hasFile(fileName) ? undefined : await present.findOwnBuild(installed);
  if (own !== undefined && !replaces.includes(own)) {
    await takeOut(installed);
    throw new FailureError('sameContentThere', { name, file: own });
  }
  await removeOlderBuilds(installed);
}

/** Puts jars into `mods`, over those of the same name. */
export const installModJars = (rows: readonly JarRow[]): Promise<void> =>
  installEach(MODS, rows, (row) => installJar(MODS, row));

/** Puts jars into `plugins`, over those of the same name. */
export const installPluginJars = (rows: readonly PluginRow[]): Promise<void> =>
  installEach(PLUGINS, rows.map(pluginJar), (row) => installJar(PLUGINS, row));
