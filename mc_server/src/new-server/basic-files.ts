import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { services } from '#node/services';
import { safeWorldFolderName } from '#node/world-folder-name';
import { valueForGame } from '#shared/rules/game-settings';
import { serializeServerProperties, withCharacterCodes } from '#shared/rules/server-properties';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { writeEulaFile } from '../game';

/** What a new Java server starts with. The game adds the rest at its first start. */
function defaultServerProperties(
  { port, worldSeed, worldName, worldType, minecraftVersion }: PrepareRequest,
  webDomain: string,
): string {
  return serializeServerProperties({
    'server-port': port ?? 25565,
    ...(worldSeed && { 'level-seed': worldSeed }),
    'level-name': withCharacterCodes(safeWorldFolderName(worldName)),
    'level-type': valueForGame('level-type', worldType || 'default', minecraftVersion),
    difficulty: valueForGame('difficulty', 'normal', minecraftVersion),
    'spawn-protection': 0,
    'view-distance': 7,
    'simulation-distance': 7,
    motd: `Hosted using ${webDomain} :)`,
    'white-list': false,
    'enforce-whitelist': false,
  });
}

/** The properties, unless the request has its own, and the accepted licence. */
export async function writeBasicFiles(serverDir: string, request: PrepareRequest): Promise<void> {
  if (request.skipServerProperties !== true) {
    const text = defaultServerProperties(request, services().webDomain);
    await replaceFile(join(serverDir, 'server.properties'), text);
  }
  await writeEulaFile(serverDir);
}
