import type { Digests } from '#node/download';
import { requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { stageOf } from '#shared/texts/stages';
import type { ModrinthVersion } from '../content';
import { type FetchOptions, fetchFile, type OnStage, reportProgress } from '../jars';
import { logWarn } from '../log';
import type { GeyserFlavour, Project } from './flavours';

export interface GeyserBuild {
  readonly version: string;
  /** 0 when the source does not number its builds. */
  readonly build: number;
  readonly url: string;
  readonly digests: Digests;
}

/** The newest build of a project in the answer of Geyser's download service. */
interface ServiceBuild {
  readonly version: string;
  readonly build: number;
  /** "spigot" is the plugin, also for Paper. */
  readonly downloads?: { readonly spigot?: { readonly sha256?: string } };
}

async function fetchFromService(project: Project, signal?: AbortSignal): Promise<GeyserBuild> {
  const newest = `${services().geyser}/projects/${project}/versions/latest/builds/latest`;
  const { version, build, downloads } = (await requestJson(newest, { signal })) as ServiceBuild;
  const url = `${newest}/downloads/spigot`;
  return { version, build, url, digests: { sha256: downloads?.spigot?.sha256 } };
}

interface CatalogueVersion extends ModrinthVersion {
  readonly version_number?: string;
}

/** The newest build in Modrinth for a game version, or undefined. */
async function fetchFromCatalogue(
  project: Project,
  loader: string,
  gameVersion: string,
  signal?: AbortSignal,
): Promise<GeyserBuild | undefined> {
  const query = new URLSearchParams({
    loaders: JSON.stringify([loader]),
    game_versions: JSON.stringify([gameVersion]),
    include_changelog: 'false',
  });
  const url = `${services().modrinth}/v2/project/${project}/version?${query}`;
  const [newest] = (await requestJson(url, { signal })) as readonly CatalogueVersion[];
  const { files = [], version_number: version = '' } = newest ?? {};
  const file = files.find(({ primary }) => primary) ?? files[0];
  if (!file?.url) return undefined;
  const [, build = 0] = /\bb(?:uild)?\.?(\d+)/i.exec(version) ?? [];
  return { version, build: Number(build), url: file.url, digests: { sha512: file.hashes?.sha512 } };
}

/**
 * The newest build of a project that a server can run. Undefined when there is none or no source answers. A plugin
 * runs on any version of Paper, but a mod for another game version prevents its server from starting.
 */
export async function fetchNewestBuild(
  project: Project,
  flavour: GeyserFlavour,
  gameVersion: string,
  signal?: AbortSignal,
): Promise<GeyserBuild | undefined> {
  const isFromCatalogue = flavour !== 'paper' || project === 'viaversion';
  if (isFromCatalogue && gameVersion === '') return undefined;
  const ask = () =>
    isFromCatalogue
      ? fetchFromCatalogue(project, flavour, gameVersion, signal)
      : fetchFromService(project, signal);
  try {
    return await reliableRetry(ask, { signal });
  } catch (error) {
    if (signal?.aborted) throw error;
    logWarn(`[Geyser] The newest build of ${project} is unknown:`, error);
    return undefined;
  }
}

/** Whether Geyser needs a translator on a server of this version. False when no source answers. */
export async function isOlderGame(gameVersion: string, signal?: AbortSignal): Promise<boolean> {
  try {
    const list = await reliableRetry(() => requestJson(services().minecraftVersions, { signal }), { signal });
    const { release } = (list as { readonly latest: { readonly release?: string } }).latest;
    return gameVersion !== '' && release !== undefined && gameVersion !== release;
  } catch (error) {
    if (signal?.aborted) throw error;
    return false;
  }
}

export const LABELS: Readonly<Record<Project, string>> = {
  geyser: 'Geyser',
  floodgate: 'Floodgate',
  viaversion: 'ViaVersion',
};

/** Downloads a build to a file. The old file stays until the download is complete. */
export async function downloadBuild(
  project: Project,
  { url, digests }: GeyserBuild,
  file: string,
  { onProgress = () => {}, ...options }: FetchOptions & { readonly onProgress?: OnStage } = {},
): Promise<void> {
  const stage = stageOf('downloading', { name: LABELS[project] });
  onProgress({ ...stage, progress: { percent: 0 } });
  await fetchFile(url, file, {
    ...options,
    digests,
    refusal: (status) => `HTTP ${status}`,
    onProgress: reportProgress(stage, onProgress),
  });
}
