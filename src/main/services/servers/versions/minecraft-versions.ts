import { STATUS_CODES } from 'node:http';
import { join } from 'node:path';
import { abortable, timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { HttpError, requestJson } from '#node/http';
import { JsonFile } from '#node/json-file';
import { reliableRetry, withoutWaitingForNetwork } from '#node/retry';
import { services } from '#node/services';
import { SingleFlight } from '#node/single-flight';
import type {
  MinecraftVersion,
  VersionDetails,
  VersionManifest,
} from '#shared/types/contract/servers/versions';
import { withFallback } from './known-lists';

/** The longest time that the user waits for the details of a version. */
const DETAILS_TIMEOUT_MS = 5000;

/** The release time of the first 1.8 snapshot. */
const OLDEST_SNAPSHOT = Date.parse('2014-06-26T00:00:00Z');

/** Whether a version is supported: releases since 1.7 and snapshots since 1.8. */
function isOffered({ id, releaseTime }: Partial<MinecraftVersion>): boolean {
  const numbered = /^(\d+)(?:\.(\d+))?(?:\.\d+)*(?:-(?:pre|rc)\d*)?$/i.exec(id ?? '');
  if (!numbered) return Date.parse(releaseTime ?? '') >= OLDEST_SNAPSHOT;
  const [major, minor] = numbered.slice(1).map((part) => Number(part ?? 0)) as [number, number];
  return major > 1 || (major === 1 && minor >= 7);
}

/** Fetches a document with retries. `name` appears in the error message. */
const fetchDocument = (name: string, url: string): Promise<unknown> =>
  reliableRetry(async () => {
    try {
      return await requestJson(url);
    } catch (error) {
      if (!(error instanceof HttpError)) throw error;
      const status = `${error.status} ${STATUS_CODES[error.status] ?? ''}`.trimEnd();
      throw new Error(`Failed to fetch ${name}: ${status}`, { cause: error });
    }
  });

const fetchDetails = async (url: string) => (await fetchDocument('version details', url)) as VersionDetails;

/** The game versions from the vendor. */
export class MinecraftVersions {
  readonly #file: JsonFile<VersionManifest | undefined>;
  /** The minimum Java by version id. It never changes, so the vendor is asked only once. */
  readonly #javas: JsonFile<Readonly<Record<string, number>>>;
  readonly #fetches = new SingleFlight<'list', VersionManifest>();
  #fetched: VersionManifest | undefined;

  constructor(userDataDir: string) {
    this.#file = new JsonFile(join(userDataDir, 'minecraft-versions.json'), {
      parse: (read) => {
        const manifest = read as VersionManifest | null;
        return Array.isArray(manifest?.versions) && manifest.latest ? manifest : undefined;
      },
      initial: () => undefined,
    });
    this.#javas = new JsonFile(join(userDataDir, 'minecraft-java.json'), {
      parse: (read) => {
        const majors = Object.entries(read ?? {}).filter(([, major]) => typeof major === 'number');
        return Object.fromEntries(majors);
      },
      initial: () => ({}),
    });
  }

  /** Fetches the list once per run. Uses the saved list while the vendor is unreachable. */
  async list(): Promise<VersionManifest> {
    if (this.#fetched) return this.#fetched;
    const earlier = await this.#file.read().catch(() => undefined);
    return withFallback(
      this.#fetches.run('list', () => this.#fetch()),
      earlier,
    );
  }

  async find(versionId: string): Promise<MinecraftVersion | undefined> {
    return (await this.list()).versions.find(({ id }) => id === versionId);
  }

  /** The vendor's details of a version. Accepts only addresses from the version list. */
  async details(url: string): Promise<VersionDetails> {
    const isListed = (await this.list()).versions.some((version) => version.url === url);
    if (!isListed) throw new Error('The address is not in the version list');
    return fetchDetails(url);
  }

  /** The minimum Java for a version; undefined if the vendor does not provide it in time. */
  async javaMajorOf(versionId: string): Promise<number | undefined> {
    const majors = await this.#javas.read().catch(() => undefined);
    if (majors?.[versionId]) return majors[versionId];
    const ask = async () => {
      const { latest, versions } = await this.list();
      const exactId = versionId === 'latest' ? latest.release : versionId;
      const version = versions.find(({ id }) => id === exactId);
      const major = version && (await fetchDetails(version.url)).javaVersion?.majorVersion;
      if (major) await this.#saveJavaMajor(version.id, major);
      return major;
    };
    const asked = withoutWaitingForNetwork(ask);
    return abortable(asked, timeLimit(DETAILS_TIMEOUT_MS)).catch(() => undefined);
  }

  #saveJavaMajor(versionId: string, major: number): Promise<unknown> {
    return this.#javas
      .update((majors) => ({ ...majors, [versionId]: major }))
      .catch((error) => console.warn('[Versions] The Java version was not saved:', messageOf(error)));
  }

  async #fetch(): Promise<VersionManifest> {
    const answer = await fetchDocument('version manifest', services().minecraftVersions);
    const { latest = {}, versions = [] } = (answer ?? {}) as Partial<VersionManifest>;
    const offered = versions.filter(isOffered);
    if (offered.length === 0) throw new Error('The version manifest lists no versions');
    this.#fetched = { latest, versions: offered };
    await this.#file
      .write(this.#fetched)
      .catch((error) => console.warn('[Versions] The list of versions was not saved:', messageOf(error)));
    return this.#fetched;
  }
}
