/*
 * Looks up a loader's API library on Modrinth and turns the first version listed for the game
 * version into a row that can be installed. Candidates are tried in the order given, and one that
 * fails is logged and passed over.
 */
import { throwIfAborted } from '#node/cancellation';
import type { LoaderApi } from '#shared/rules/loader-apis';
import type { RequiredModRow } from '#shared/types/control/sync';
import { logWarn } from '../log';
import { askModrinth, type ModrinthVersion } from './modrinth';

async function fetchLoaderApiRow(
  { kind, projectId, loader, name }: LoaderApi,
  minecraftVersion: string,
  signal: AbortSignal | undefined,
): Promise<RequiredModRow> {
  const query = new URLSearchParams({
    loaders: JSON.stringify([loader]),
    game_versions: JSON.stringify([minecraftVersion]),
    include_changelog: 'false',
  });
  const path = `project/${projectId}/version?${query}`;
  const versions = await askModrinth(path, (status) => `Modrinth ${status}`, signal);
  const [version] = versions as readonly ModrinthVersion[];
  if (!version) throw new Error(`No ${kind} for MC ${minecraftVersion}`);
  const { files = [] } = version;
  // Falls back to the first file when none is marked as primary.
  const file = files.find(({ primary }) => primary) ?? files[0];
  if (!file?.url || !file.filename) throw new Error(`No file for ${kind} (${minecraftVersion})`);
  if (/\.mrpack$/i.test(file.filename)) throw new Error(`Unexpected mrpack for ${kind}`);
  const versionId = String(version.id);
  return {
    type: 'mod',
    id: projectId,
    projectId,
    name,
    versionId,
    modVersion: versionId,
    mcVersion: minecraftVersion,
    source: 'modrinth',
    fileName: file.filename,
    fileUrl: file.url,
    sha512: file.hashes?.sha512,
  };
}

/** The first of these libraries that Modrinth offers for a game version. */
export async function findLoaderApi(
  apis: readonly LoaderApi[],
  minecraftVersion: string,
  signal?: AbortSignal,
): Promise<RequiredModRow | undefined> {
  for (const api of apis) {
    try {
      return await fetchLoaderApiRow(api, minecraftVersion, signal);
    } catch (error) {
      // An abort also lands here. Without this check it would be logged as a skipped library, and
      // the search would go on.
      throwIfAborted(signal);
      logWarn(`[Mods] ${api.name} is skipped:`, error);
    }
  }
  // Also reached when every request failed, so undefined does not prove that no library exists.
  return undefined;
}
