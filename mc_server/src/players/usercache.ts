import { join } from 'node:path';
import { exists } from '#node/paths';
import type { PlayerRow } from '#shared/types/control/players';
import { config } from '../configuration';
import { hasBedrockProgram } from '../game';
import { addToList, gameTime, sameName } from './lists';

const WEEK_MS = 7 * 86_400_000;

async function hasGeyser(folder: string): Promise<boolean> {
  const jars = ['Geyser-Spigot.jar', 'Floodgate-Spigot.jar'];
  const isPresent = await Promise.all(jars.map((jar) => exists(join(folder, 'plugins', jar))));
  return isPresent.every(Boolean);
}

/**
 * Saves the name of a Bedrock player who has joined a Bedrock server, or a Java server with Geyser and Floodgate. The
 * game itself does not save these names. Players can change their names, and others can then take the old ones.
 */
export async function saveBedrockPlayer(id: string, name: string): Promise<void> {
  const { serverDir } = config();
  const isBedrock = hasBedrockProgram(serverDir);
  if (!isBedrock && !(await hasGeyser(serverDir))) return;
  const hasId = ({ uuid, xuid }: PlayerRow) => (isBedrock ? xuid : uuid) === id;
  const isPresent = (row: PlayerRow) => hasId(row) && row.name === name;
  const row = isBedrock ? { xuid: id, name } : { name, uuid: id, expiresOn: gameTime(Date.now() + WEEK_MS) };
  await addToList('usercache.json', row, {
    isPresent,
    replaces: (other) => !isPresent(other) && (hasId(other) || sameName(other.name, name)),
  });
}
