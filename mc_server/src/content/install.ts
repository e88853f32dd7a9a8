import type { JarRow } from '#shared/types/control/content';
import type { PluginRow } from '#shared/types/prepare-request';
import { installEach, type JarKind, MODS, PLUGINS, pluginJar, putJar, removeOlderBuilds } from './jars';
import { PresentJars } from './present-jars';

/** Puts one jar into its folder, in the place of the build that was installed before it. */
async function installJar(kind: JarKind, row: JarRow): Promise<void> {
  if (row.givesWay) {
    const present = await PresentJars.read(kind);
    if (!(await present.satisfies(row))) await present.install(row);
    return;
  }
  const installed = await putJar(kind, row);
  if (installed) await removeOlderBuilds(installed);
}

/** Puts jars into `mods`, over those of the same name. */
export const installModJars = (rows: readonly JarRow[]): Promise<void> =>
  installEach(MODS, rows, (row) => installJar(MODS, row));

export const installPluginJar = (plugin: PluginRow): Promise<void> => installJar(PLUGINS, pluginJar(plugin));

/** Puts jars into `plugins`, over those of the same name. */
export const installPluginJars = (rows: readonly PluginRow[]): Promise<void> =>
  installEach(PLUGINS, rows.map(pluginJar), (row) => installJar(PLUGINS, row));
