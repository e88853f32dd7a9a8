import { extractZip } from '#node/archive';
import { FailureError } from '#node/failure';
import { ZipReader } from '#node/zip-reader';
import { askService, getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import { getServerRecord, getServersPath } from '../../servers/list';
import { isServerActive } from '../../servers/running';
import { segmentsOf, withoutWrappers } from '../packs';
import { isCfRequiresBrowserError } from './marker';

/** Unpacks a server pack over what is in a folder, without the folders that hold all of it in the archive. */
export async function extractServerPackZipToDirectory(zipPath: string, folder: string): Promise<void> {
  const zip = await ZipReader.open(zipPath);
  const paths = zip.entries.map(({ path }) => segmentsOf(path));
  await zip.close();
  const { wrappers } = withoutWrappers(paths);
  await extractZip(zipPath, folder, {
    rename(name) {
      const path = segmentsOf(name);
      return path[0]?.toLowerCase() === '__macosx' ? undefined : path.slice(wrappers).join('/');
    },
  });
}

/** Whether a pack names files that are not in it: unpacked alone, it would be a server without its mods. */
async function namesFurtherFiles(zipPath: string): Promise<boolean> {
  const zip = await ZipReader.open(zipPath);
  try {
    const manifests = zip.entries.filter(
      ({ path }) => segmentsOf(path).at(-1)?.toLowerCase() === 'manifest.json',
    );
    for (const manifest of manifests) {
      if (/"fileI[dD]"\s*:/.test((await zip.read(manifest)).toString())) return true;
    }
    return false;
  } finally {
    await zip.close();
  }
}

/** Installs a pack on a server that is there already. What the control service does not take is only unpacked. */
export async function installPackOnServer(
  serverId: string,
  zipPath: string,
): Promise<{ readonly usedPlainExtractFallback?: true }> {
  const outputDir = await getServersPath(serverId);
  if (isServerActive(serverId)) {
    throw new FailureError('serverMustStop', { server: (await getServerRecord(serverId))?.name ?? serverId });
  }
  try {
    const service = await getOrSpawnMcConnectionForServerId(serverId);
    await askService(service, 'POST /modpack', { body: { type: 'curseforge', zipPath, outputDir } });
    return {};
  } catch (error) {
    if (isCfRequiresBrowserError(error) || (await namesFurtherFiles(zipPath))) throw error;
    console.warn('[CF Extract] mc_server POST /modpack failed; falling back to plain zip extract:', error);
  }
  await extractServerPackZipToDirectory(zipPath, outputDir);
  return { usedPlainExtractFallback: true };
}
