import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { FailureError } from '#node/failure';
import { checkJar } from '#node/jar-identity';
import { replaceWithCopy } from '#node/safe-file';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { CustomJarFile } from '#shared/types/wizard-config';
import { giveWayToOwnJars } from '../../content/installed';
import { spawnMcServerForDir } from '../control-service';
import type { Creation } from './creation-steps';

const isJar = (name: string) => /\.jar$/i.test(name);
const fileNameOf = ({ name }: CustomJarFile) => basename(name.replaceAll('\\', '/'));

/** What the user has chosen on this computer may have gone since. That is told before anything is fetched. */
export async function checkOwnFiles({ config }: Creation): Promise<void> {
  const { modpackPath, customJarFiles = [] } = config;
  const pack = modpackPath?.trim();
  if (pack) {
    await access(pack, constants.R_OK).catch((cause) => {
      throw new FailureError('packNotThere', { path: pack }, { cause });
    });
  }
  for (const jar of customJarFiles) {
    await access(jar.filePath, constants.R_OK).catch((cause) => {
      throw new FailureError('ownJarNotThere', { file: jar.filePath }, { cause });
    });
    if (!isJar(fileNameOf(jar))) throw new FailureError('ownJarNotThere', { file: jar.name });
    await checkJar(jar.filePath);
  }
}

/** They are the user's: nothing but the user takes them out again. */
export async function addOwnJars(creation: Creation): Promise<void> {
  const { config, server } = creation;
  const { serverPath, javaPath = 'java' } = server;
  const folder = serverKindOf(server.serverType)?.content;
  const { customJarFiles: jars = [] } = config;
  if (!folder || jars.length === 0) return;
  for (const jar of jars) await replaceWithCopy(join(serverPath, folder, fileNameOf(jar)), jar.filePath);
  const service = await spawnMcServerForDir(serverPath, javaPath);
  const gone = await giveWayToOwnJars(service, serverPath, folder, jars.map(fileNameOf));
  if (gone.length === 0) return;
  // Mods stay on the list, by which players know what they need.
  const selectedPlugins = server.selectedPlugins?.filter(({ fileName = '' }) => !gone.includes(fileName));
  creation.server = { ...server, selectedPlugins };
}
