import { writeServerPropertiesIn } from '#node/game-text';
import { services } from '#node/services';
import { safeWorldFolderName } from '#node/world-folder-name';
import { valueForGame } from '#shared/rules/game-settings';
import {
  isOfOneComputer,
  parseServerPropertiesRobust,
  propertiesTextFor,
  serializeServerPropertiesRobust,
  updateServerPropertiesRobust,
  withCharacterCodes,
  withoutServerProperties,
} from '#shared/rules/server-properties';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { writeEulaFile } from '../game';

/** Properties that the user has chosen for a new Java server. */
const chosenProperties = ({ port, worldSeed, worldName, worldType, minecraftVersion }: PrepareRequest) => ({
  'server-port': port ?? 25565,
  ...(worldSeed && { 'level-seed': worldSeed }),
  'level-name': safeWorldFolderName(worldName),
  ...(worldType && { 'level-type': valueForGame('level-type', worldType, minecraftVersion) }),
});

/** Defaults for properties that neither the user nor the modpack sets. The game adds the rest at its first start. */
const usualProperties = ({ minecraftVersion }: PrepareRequest) => ({
  'level-type': 'default',
  difficulty: valueForGame('difficulty', 'normal', minecraftVersion),
  'spawn-protection': 0,
  'view-distance': 7,
  'simulation-distance': 7,
  motd: `Hosted using ${services().webDomain} :)`,
  'white-list': false,
  'enforce-whitelist': false,
});

/**
 * Excludes addresses and secrets of the pack author's computer. A pack must not turn off the check of players'
 * accounts either.
 */
const isNotForPack = (key: string): boolean => isOfOneComputer(key) || key === 'online-mode';

/** `ofPack` is the modpack's own text. Its lines stay, except for properties that the user has chosen. */
function newServerProperties(request: PrepareRequest, ofPack: string): string {
  const fromPack = parseServerPropertiesRobust(ofPack);
  const pack = withoutServerProperties(fromPack, Object.keys(fromPack.properties).filter(isNotForPack));
  const chosen = chosenProperties(request);
  const missing = Object.entries(usualProperties(request)).filter(
    ([key]) => !(key in chosen || key in pack.properties),
  );
  const changed = updateServerPropertiesRobust(pack, { ...chosen, ...Object.fromEntries(missing) });
  // Every version of the game must find the same world.
  const lines = changed.lines.map((line) =>
    line.type === 'property' && line.key === 'level-name'
      ? { ...line, original: withCharacterCodes(line.original) }
      : line,
  );
  const game = { version: request.minecraftVersion };
  const text = serializeServerPropertiesRobust({ ...changed, lines });
  return propertiesTextFor(game, text, ofPack).trimStart();
}

/** Writes `server.properties`, unless the request excludes them, and accepts the game's licence. */
export async function writeBasicFiles(
  serverDir: string,
  request: PrepareRequest,
  ofPack = '',
): Promise<void> {
  if (request.skipServerProperties !== true) {
    await writeServerPropertiesIn(serverDir, newServerProperties(request, ofPack));
  }
  await writeEulaFile(serverDir);
}
