/*
 * Brings the local files that the user chose into a new server, in three stages that share the
 * `Creation`. `checkUserFiles` rejects unusable files early, `copyUserJars` puts copies into the
 * server folder and notes them in `userJars`, and `addUserJars` installs from these copies. After
 * the copying, the user may therefore move or delete the originals.
 */
import { constants } from 'node:fs';
import { access, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { FailureError } from '#node/failure';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { checkJar } from '#node/jar-identity';
import { exists } from '#node/paths';
import { replaceWithCopy } from '#node/safe-file';
import { isJar } from '#shared/rules/file-names';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { CustomJarFile } from '#shared/types/wizard-config';
import { removeDuplicatesOfUserJars, withFreeName } from '../../content/installed';
import { spawnMcServerForDir } from '../control-service';
import type { Creation } from './creation-steps';

/**
 * A name can contain a path, and on Linux `basename` splits only at `/`. With the replacement,
 * `C:\mods\a.jar` gives `a.jar` on every platform.
 */
const fileNameOf = ({ name }: CustomJarFile) => basename(name.replaceAll('\\', '/'));

/** Checks that the chosen local files still exist before the downloads begin. */
export async function checkUserFiles({ config }: Creation): Promise<void> {
  const { modpackPath, customJarFiles = [], importedWorld, worldPath: world } = config;
  // A world path counts only if `importedWorld` is set too.
  if (importedWorld && world && !(await withFolderTimeout(world, () => exists(world)))) {
    throw new FailureError('worldNotThere', { path: world });
  }
  const pack = modpackPath?.trim();
  if (pack) {
    await access(pack, constants.R_OK).catch((cause) => {
      throw new FailureError('packNotThere', { path: pack }, { cause });
    });
  }
  // The first bad jar ends the check. A missing file is reported before a wrong name, and a wrong
  // name before unreadable content.
  for (const jar of customJarFiles) {
    await access(jar.filePath, constants.R_OK).catch((cause) => {
      throw new FailureError('ownJarNotThere', { file: jar.filePath }, { cause });
    });
    if (!isJar(fileNameOf(jar))) throw new FailureError('notAJar', { file: jar.name });
    await checkJar(jar.filePath);
  }
}

const copiesIn = (serverPath: string) => join(serverPath, '.vezorivarive', 'user-jars');

/** Copies the user's jars into the new folder, from which `addUserJars` installs them when the server is prepared. */
export async function copyUserJars(creation: Creation, signal: AbortSignal): Promise<void> {
  const { config, server } = creation;
  const copies: CustomJarFile[] = [];
  // Numbered copies cannot overwrite each other: two jars named `a.jar` become `0.jar` and
  // `1.jar`. The entry keeps its `name`, from which the file name is taken later.
  for (const [index, jar] of (config.customJarFiles ?? []).entries()) {
    const filePath = join(copiesIn(server.serverPath), `${index}.jar`);
    await replaceWithCopy(filePath, jar.filePath, { signal });
    copies.push({ ...jar, filePath });
  }
  // Set only when all copies are there, so a failed or aborted copy leaves `userJars` as it was.
  creation.userJars = copies;
}

/** Installs the user's jars in the server. They are not recorded as installed, so updates never remove them. */
export async function addUserJars(creation: Creation): Promise<void> {
  const { userJars: jars, server } = creation;
  const { serverPath, javaPath = 'java' } = server;
  // `content` is both the kind of content and the name of its folder in the server. Without one,
  // there is nowhere to install jars.
  const kind = serverKindOf(server.serverType)?.content;
  if (!kind || jars.length === 0) return;
  const names: string[] = [];
  // One after the other, so that each jar is in the folder before a name for the next one is
  // chosen.
  for (const jar of jars) {
    const own = { path: jar.filePath, name: fileNameOf(jar) };
    const { name } = await withFreeName({ serverPath, kind }, own);
    await replaceWithCopy(join(serverPath, kind, name), jar.filePath);
    names.push(name);
  }
  // Only after the last jar is installed, since the copies are the source until then.
  await rm(copiesIn(serverPath), { recursive: true, force: true });
  const service = await spawnMcServerForDir(serverPath, javaPath);
  const removed = await removeDuplicatesOfUserJars(service, serverPath, kind, names);
  if (removed.length === 0) return;
  // Mods stay in the record, because players need them too.
  const selectedPlugins = server.selectedPlugins?.filter(({ fileName = '' }) => !removed.includes(fileName));
  // Plugins whose files were removed as duplicates leave the selection, so that it does not name
  // files that are gone.
  creation.server = { ...server, selectedPlugins };
}
