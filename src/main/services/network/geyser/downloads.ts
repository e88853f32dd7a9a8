import { basename } from 'node:path';
import { download, isDownloaded } from '#node/download';
import { canonicalPathWithTimeout } from '#node/folders/folder-timeout';
import { requestJson } from '#node/http';
import { isWithin } from '#node/paths';
import { services } from '#node/services';
import { getServerListSnapshot } from '../../servers/list';

/** The files on Geyser's download service. */
const FILES = {
  geyser: { project: 'geyser', download: 'spigot' },
  floodgate: { project: 'floodgate', download: 'spigot' },
  optionalPack: { project: 'geyseroptionalpack', download: 'geyseroptionalpack' },
} as const;

interface Build {
  readonly downloads?: Readonly<Record<string, { readonly sha256?: string }>>;
}

/** Refuses a path outside the servers' folders, because the path comes from the window. */
async function checkTarget(file: string): Promise<void> {
  const target = await canonicalPathWithTimeout(file);
  const folders = await Promise.all(
    getServerListSnapshot().flatMap(({ serverPath }) =>
      serverPath ? canonicalPathWithTimeout(serverPath) : [],
    ),
  );
  if (!folders.some((folder) => folder !== target && isWithin(target, folder))) {
    throw new Error(`${basename(file)} would not lie in the folder of a server`);
  }
}

/**
 * Downloads the newest build to a path, unless it is there already, and returns the path. Only for the page: the control
 * service fetches Geyser for its server by itself.
 */
export async function fetchGeyserFile(
  name: keyof typeof FILES,
  request?: { readonly targetPath?: string },
): Promise<string> {
  const target = request?.targetPath;
  if (typeof target !== 'string' || target === '') throw new Error('No target path was provided');
  await checkTarget(target);
  const file = FILES[name];
  const newest = `${services().geyser}/projects/${file.project}/versions/latest/builds/latest`;
  const { downloads } = (await requestJson(newest)) as Build;
  const digests = { sha256: downloads?.[file.download]?.sha256 };
  if (!(await isDownloaded(target, digests))) {
    await download(`${newest}/downloads/${file.download}`, target, { digests });
  }
  return target;
}
