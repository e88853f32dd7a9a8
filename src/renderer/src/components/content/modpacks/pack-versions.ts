import {
  cfLoadersOf,
  fileOfCurseForge,
  fileOfModrinth,
  modLoadersAmong,
} from '#shared/rules/catalogue-records';
import type { ContentFile, ContentProject } from '#shared/types/content';
import type { CfMappedFile } from '#shared/types/contract/content/curseforge';
import type { LoaderType } from '#shared/types/server-record';
import { host } from '../../../lib/host';

/** A version of a modpack that can run on a server. */
export interface PackVersion extends ContentFile {
  /** The loaders that the server can use; never empty. */
  readonly loaders: readonly LoaderType[];
  /** On CurseForge, the file for players; the version itself is the server pack. */
  readonly clientFileId?: string;
  /** The loader version named in the modpack itself. The catalogues do not contain it. */
  readonly loaderVersion?: string;
}

/** The file for players names its loader; many server packs name none. */
function packVersion(
  serverPack: CfMappedFile | undefined,
  client: CfMappedFile | undefined,
  project: Pick<ContentProject, 'loaders'>,
): PackVersion | undefined {
  const files = [client, serverPack].filter((file) => file !== undefined);
  const [first] = files;
  const id = serverPack?.id ?? client?.serverPackFileId;
  if (!first || !id) return undefined;
  const named = files.map((file) => modLoadersAmong(cfLoadersOf(file))).find((loaders) => loaders.length > 0);
  const usual = modLoadersAmong(project.loaders);
  const games = files
    .map((file) => fileOfCurseForge(file).gameVersions)
    .find((versions) => versions.length > 0);
  return {
    ...fileOfCurseForge(first),
    versionId: String(id),
    clientFileId: client && String(client.id),
    url: serverPack?.downloadUrl?.trim() || undefined,
    size: serverPack?.fileLength,
    digests: { sha1: serverPack?.sha1 },
    versionName: first.displayName.trim() || first.fileName,
    gameVersions: games ?? [],
    // Modpacks that name no loader at all are from the time when there was only Forge.
    loaders: named ?? (usual.length > 0 ? usual.slice(0, 1) : ['forge']),
  };
}

/** The server packs among the files of a project. Most are only referenced by the file for players. */
export function serverPacksAmong(
  files: readonly CfMappedFile[],
  project: Pick<ContentProject, 'loaders'>,
): readonly PackVersion[] {
  const byId = new Map(files.map((file) => [file.id, file]));
  const forPlayers = files.filter(({ serverPackFileId }) => Number(serverPackFileId) > 0);
  const versions =
    forPlayers.length > 0
      ? forPlayers.map((client) => packVersion(byId.get(Number(client.serverPackFileId)), client, project))
      : files.filter(({ isServerPack }) => isServerPack).map((file) => packVersion(file, undefined, project));
  return versions.filter((version) => version !== undefined);
}

/** All versions of a modpack that can run on a server. */
export async function loadPackVersions(project: ContentProject): Promise<readonly PackVersion[]> {
  if (project.source === 'curseforge') {
    const answer = await host().getCfModFiles(Number(project.id));
    if (!answer.success) throw answer;
    return serverPacksAmong(answer.data, project);
  }
  const answer = await host().getModpackVersions(project.id);
  if ('error' in answer) throw answer;
  return answer.flatMap((version): PackVersion[] => {
    const file = fileOfModrinth(version);
    const loaders = modLoadersAmong(version.loaders);
    // A file of another project must never be installed under this name; a file without a loader is not for
    // servers.
    return file?.projectId === project.id && loaders.length > 0 ? [{ ...file, loaders }] : [];
  });
}

/**
 * The version with the requirements from the modpack itself, because catalogues name only whole version
 * lines. Modpacks that only browsers may download keep the catalogue's data.
 */
export async function readPackVersion(
  source: ContentProject['source'],
  version: PackVersion,
): Promise<PackVersion> {
  const versionId = version.clientFileId ?? version.versionId;
  const answer = await host().processModpackSelection({ source, versionId });
  if (answer.canceled) return version; // happens only when the user picks a file
  if (!answer.analysis) {
    if (source === 'curseforge') return version;
    throw answer;
  }
  const { minecraftVersion, loader, loaderVersion } = answer.analysis;
  return {
    ...version,
    ...(minecraftVersion && { gameVersions: [minecraftVersion] }),
    ...(loader && { loaders: [loader], loaderVersion }),
  };
}
