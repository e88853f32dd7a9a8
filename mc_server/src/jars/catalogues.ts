import type { Digests } from '#node/download';
import { HttpError, requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { isFinishedPaperBuild } from '#shared/rules/loader-versions';

/** The address of a server jar, with the expected size and digest. */
export interface JarSource {
  readonly downloadUrl: string;
  readonly digests: Digests;
  /** In bytes. */
  readonly size?: number;
}

/** Catalogues are external, so any field may be missing. */
interface VersionList {
  readonly latest?: { readonly release?: string };
  readonly versions?: readonly { readonly id?: string; readonly url: string }[];
}

interface VersionDetails {
  readonly downloads?: {
    readonly server?: { readonly url?: string; readonly sha1?: string; readonly size?: number };
  };
}

interface PaperBuild {
  readonly id: number;
  readonly channel?: string;
  readonly downloads?: Readonly<
    Record<
      string,
      { readonly url?: string; readonly size?: number; readonly checksums?: { readonly sha256?: string } }
    >
  >;
}

function fetchJson(
  url: string,
  refusal: (status: number) => string,
  signal: AbortSignal | undefined,
): Promise<unknown> {
  return reliableRetry(
    async () => {
      try {
        return await requestJson(url, { signal });
      } catch (error) {
        throw error instanceof HttpError ? new Error(refusal(error.status), { cause: error }) : error;
      }
    },
    { signal },
  );
}

/**
 * The vendor's server jar of a version. `unknown` and `clientOnly` are the error texts for an unknown version and for
 * one without a server.
 */
export async function findVendorJar(
  version: string,
  unknown: (id: string) => string,
  clientOnly: string,
  signal?: AbortSignal,
): Promise<JarSource> {
  const list = (await fetchJson(
    services().minecraftVersions,
    (status) => `Manifest ${status}`,
    signal,
  )) as VersionList;
  const id = (version === 'latest' && list.latest?.release) || version;
  const entry = list.versions?.find((candidate) => candidate.id === id);
  if (!entry) throw new Error(unknown(id));
  const details = (await fetchJson(
    entry.url,
    (status) => `Version details ${status}`,
    signal,
  )) as VersionDetails;
  const server = details.downloads?.server;
  if (!server?.url) throw new Error(clientOnly);
  return { downloadUrl: server.url, digests: { sha1: server.sha1 }, size: server.size };
}

/** The jar of a vanilla server; "latest" means the newest release. */
export const resolveVanillaServerUrl = (version: string, signal?: AbortSignal): Promise<JarSource> =>
  findVendorJar(
    version,
    (id) => `Version ${id} not found in manifest`,
    `No server download URL for version ${version}`,
    signal,
  );

const newest = (builds: readonly PaperBuild[]): PaperBuild | undefined =>
  builds.reduce<PaperBuild | undefined>(
    (best, build) => (best && best.id >= build.id ? best : build),
    undefined,
  );

/** Returns the requested build. If there is none, the newest stable build, or the newest of all. */
function chooseBuild(builds: readonly PaperBuild[], buildId: number | undefined): PaperBuild | undefined {
  const requested = builds.find(({ id }) => id === buildId);
  return requested ?? newest(builds.filter(({ channel }) => isFinishedPaperBuild(channel))) ?? newest(builds);
}

export async function resolvePaperBuild(
  version: string,
  build?: number | null,
  signal?: AbortSignal,
): Promise<JarSource & { readonly build: number; readonly version: string }> {
  const url = `${services().paper}/projects/paper/versions/${encodeURIComponent(version)}/builds`;
  const builds = await fetchJson(url, (status) => `Paper API ${status}: ${url}`, signal);
  const chosen = Array.isArray(builds) ? chooseBuild(builds as PaperBuild[], build ?? undefined) : undefined;
  if (!chosen) throw new Error(`No Paper builds found for Minecraft ${version}`);
  // Some builds also offer a jar for developers.
  const jar = chosen.downloads?.['server:default'];
  if (!jar?.url) throw new Error(`No download URL for Paper ${version} build ${chosen.id}`);
  const { url: downloadUrl, size, checksums } = jar;
  return { downloadUrl, digests: { sha256: checksums?.sha256 }, size, build: chosen.id, version };
}
