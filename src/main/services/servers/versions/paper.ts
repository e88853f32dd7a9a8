import { HttpError, requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { compareNewestFirst, isFinishedPaperBuild } from '#shared/rules/loader-versions';
import type { PaperBuild } from '#shared/types/contract/servers/versions';
import type { KnownLists } from './known-lists';

/** How many of the newest versions to check for a stable one. */
const VERSIONS_TO_CHECK = 4;

const projectUrl = () => `${services().paper}/projects/paper`;
const fetchJson = (url: string) => reliableRetry(() => requestJson(url), { maxRetries: 2 });

/** The game versions with Paper builds, without release candidates. */
async function fetchVersions(): Promise<readonly string[]> {
  const { versions } = ((await fetchJson(projectUrl())) ?? {}) as { readonly versions?: unknown };
  const listed = Object.values({ ...(versions as object | undefined) }).flat();
  if (listed.length === 0) throw new Error(`${projectUrl()} lists no versions`);
  return listed
    .filter((version): version is string => typeof version === 'string' && !version.includes('-rc'))
    .sort(compareNewestFirst);
}

/** The builds from newest to oldest; empty if Paper does not support the version. */
export async function fetchPaperBuilds(version: string): Promise<readonly PaperBuild[]> {
  let list: unknown;
  try {
    list = await fetchJson(`${projectUrl()}/versions/${encodeURIComponent(version)}/builds`);
  } catch (error) {
    if (error instanceof HttpError && error.status === 404) return [];
    throw error;
  }
  if (!Array.isArray(list)) throw new Error('The answer is not a list of Paper builds');
  return (list as readonly { readonly id?: unknown; readonly channel?: unknown }[])
    .flatMap(({ id, channel }) =>
      typeof id === 'number'
        ? { build: id, channel: String(channel ?? ''), promoted: isFinishedPaperBuild(channel) }
        : [],
    )
    .sort((one, other) => other.build - one.build);
}

/** The available versions and builds of Paper. */
export class PaperVersions {
  constructor(private readonly lists: KnownLists) {}

  versions(): Promise<readonly string[]> {
    return this.lists.get('paper', fetchVersions);
  }

  /** The builds of a version. Uses the saved list while the service is unreachable. */
  builds(version: string): Promise<readonly PaperBuild[]> {
    return this.lists.get(`paper ${version}`, () => fetchPaperBuilds(version));
  }

  /** The newest version with a stable build, because new versions often begin with experimental builds. */
  async newestStable(versions: readonly string[]): Promise<string | undefined> {
    const releases = versions.filter((version) => !version.includes('-'));
    for (const version of releases.slice(0, VERSIONS_TO_CHECK)) {
      const builds = await this.builds(version).catch(() => []);
      if (builds.some(({ promoted }) => promoted)) return version;
    }
    return releases[0];
  }
}
