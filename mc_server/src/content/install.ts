import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { InstalledJar } from '#shared/types/content-record';
import type { JarRow } from '#shared/types/control/content';
import type { PluginRow } from '#shared/types/prepare-request';
import { logWarn } from '../log';
import { inTurn } from './arrival';
import {
  deleteJar,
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
import { isFileName } from './rows';

/** Puts one jar into its folder, in the place of the build that was installed before it. */
async function installJar(kind: JarKind, row: JarRow): Promise<void> {
  const present = await PresentJars.read(kind);
  if (row.givesWay) {
    if (!(await present.satisfies(row))) await present.install(row);
    return;
  }
  const installed = await putJar(kind, row);
  if (row.enabled !== false) await makeRoom(present, installed, row);
  for (const file of row.replaces ?? []) await removeReplaced(kind, file, row);
}

/** Beside the same thing in a file of the user's own, a jar goes again. Otherwise older builds of it go. */
async function makeRoom(present: PresentJars, installed: InstalledJar, row: JarRow): Promise<void> {
  const { fileName = '', name = fileName, replaces = [] } = row;
  const own = present.hasFile(fileName) ? undefined : await present.findOwnBuild(installed);
  if (own !== undefined && !replaces.includes(own)) {
    await takeOut(installed);
    throw new FailureError('sameContentThere', { name, file: own });
  }
  await removeOlderBuilds(installed);
}

/** Whoever asks may be gone by now, and would leave two builds behind. What cannot be deleted is theirs to tell. */
async function removeReplaced(kind: JarKind, file: string, { fileName }: JarRow): Promise<void> {
  if (!isFileName(file) || file.toLowerCase() === fileName?.toLowerCase()) return;
  await deleteJar(kind, file).catch((error) => {
    if (codeOf(error) !== 'ENOENT') logWarn(`[Mods] ${file} cannot be removed:`, error);
  });
}

/** Puts jars into `mods`, over those of the same name. */
export const installModJars = (rows: readonly JarRow[]): Promise<void> =>
  inTurn(() => installEach(MODS, rows, (row) => installJar(MODS, row)));

/** Puts jars into `plugins`, over those of the same name. */
export const installPluginJars = (rows: readonly PluginRow[]): Promise<void> =>
  inTurn(() => installEach(PLUGINS, rows.map(pluginJar), (row) => installJar(PLUGINS, row)));
