import { requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import type { GeyserCompatibility } from '#shared/types/contract/servers/versions';
import type { SelectedModRow } from '#shared/types/wizard-config';
import { backendClient } from '../../online/backend';

/** The game versions that Geyser supports, from the product's backend, because Geyser no longer publishes a list. */
export async function fetchGeyserCompatibility(): Promise<GeyserCompatibility> {
  const backend = await backendClient();
  if (!backend) return { java: {} };
  const { data, error } = await backend.from('geyser_supported_versions').select('supported').limit(1);
  if (error) throw new Error(error.message);
  const supported: unknown = data[0]?.supported;
  return { java: { supported: (typeof supported === 'string' && supported.trim()) || undefined } };
}

/** The used fields of a Modrinth version. */
interface Release {
  readonly id: string;
  readonly project_id: string;
  readonly date_published?: string;
  readonly game_versions?: readonly string[];
  readonly files?: readonly {
    readonly filename: string;
    readonly url: string;
    readonly primary?: boolean;
    readonly hashes?: { readonly sha512?: string };
  }[];
}

const PICTURE_MS = 5000;

/** The picture of a project; undefined after an error, because it is optional. */
async function pictureOf(project: string): Promise<string | undefined> {
  const details = await requestJson(project, { timeoutMs: PICTURE_MS }).catch(() => undefined);
  return (details as { readonly icon_url?: string | null } | undefined)?.icon_url ?? undefined;
}

async function findMod(
  slug: string,
  name: string,
  loader: string,
  mcVersion: string,
): Promise<SelectedModRow | undefined> {
  const query = new URLSearchParams({
    loaders: JSON.stringify([loader]),
    game_versions: JSON.stringify([mcVersion]),
    include_changelog: 'false',
  });
  const project = `${services().modrinth}/v2/project/${slug}`;
  const [releases, picture] = await Promise.all([
    reliableRetry(() => requestJson(`${project}/version?${query}`), { maxRetries: 2 }),
    pictureOf(project),
  ]);
  const [newest] = (releases as readonly Release[])
    .filter(({ files }) => files?.length)
    .sort((one, other) => (other.date_published ?? '').localeCompare(one.date_published ?? ''));
  const file = newest?.files?.find(({ primary }) => primary) ?? newest?.files?.[0];
  if (!newest || !file) return undefined;
  return {
    id: newest.project_id,
    projectId: newest.project_id,
    versionId: newest.id,
    name,
    slug,
    source: 'modrinth',
    fileName: file.filename,
    fileUrl: file.url,
    sha512: file.hashes?.sha512,
    icon_url: picture,
    mcVersion,
    supportedMcVersions: newest.game_versions ?? [mcVersion],
    loader,
  };
}

/**
 * Finds Geyser and Floodgate for a modded server, for exactly this game version, because other builds prevent the
 * start. Empty if one of them is missing.
 */
export async function findGeyserMods(loader: string, mcVersion: string): Promise<readonly SelectedModRow[]> {
  const [geyser, floodgate] = await Promise.all([
    findMod('geyser', 'Geyser', loader, mcVersion),
    findMod('floodgate', 'Floodgate', loader, mcVersion),
  ]);
  return geyser && floodgate ? [geyser, floodgate] : [];
}
