import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { FailureError } from '#node/failure';
import { checkJar } from '#node/jar-identity';
import { replaceWithCopy } from '#node/safe-file';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { CustomJarFile } from '#shared/types/wizard-config';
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
export async function addOwnJars({ config, server }: Creation): Promise<void> {
  const folder = serverKindOf(server.serverType)?.content;
  if (!folder) return;
  for (const jar of config.customJarFiles ?? []) {
    const target = join(server.serverPath, folder, fileNameOf(jar));
    await replaceWithCopy(target, jar.filePath);
  }
}
