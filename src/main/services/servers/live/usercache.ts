import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { readGameText } from '#node/game-text';
import { exists } from '#node/paths';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { readList } from './player-rows';

const WEEK_MS = 7 * 86_400_000;

/** The game's time format: "2024-01-05 12:34:56.789 +0000" */
const gameTime = (time: number): string =>
  new Date(time).toISOString().replace('T', ' ').replace('Z', ' +0000');

async function hasGeyser(folder: string): Promise<boolean> {
  const jars = ['Geyser-Spigot.jar', 'Floodgate-Spigot.jar'];
  const found = await Promise.all(jars.map((jar) => exists(join(folder, 'plugins', jar))));
  return found.every(Boolean);
}

const writes = new SerialQueue();

/**
 * Adds a Bedrock player to the `usercache.json` of a Bedrock server, or of a Java server with Geyser and Floodgate. The
 * id comes from the server's console.
 */
export function addToUsercache(folder: string, isBedrock: boolean, id: string, name: string): Promise<void> {
  // The time limit keeps an unavailable drive from blocking the queue, which all servers share.
  return writes.run(() => withFolderTimeout(folder, () => add(folder, isBedrock, id, name)));
}

async function add(folder: string, isBedrock: boolean, id: string, name: string): Promise<void> {
  if (!(await exists(folder)) || !(isBedrock || (await hasGeyser(folder)))) return;
  const key = isBedrock ? 'xuid' : 'uuid';
  const entry = isBedrock
    ? { xuid: id, name }
    : { name, uuid: id, expiresOn: gameTime(Date.now() + WEEK_MS) };
  const path = join(folder, 'usercache.json');
  const text = await readGameText(path).catch((error) => {
    if (codeOf(error) === 'ENOENT') return '[]';
    throw error;
  });
  const entries = readList(text || '[]');
  if (!entries) throw new Error(`${path} is not a list`);
  const others = entries.filter((each) => {
    const row = each as Record<string, unknown> | null;
    // Earlier versions of the application saved a different id for the same player.
    return row?.[key] !== id && (isBedrock || row?.name !== name);
  });
  await replaceFile(path, JSON.stringify([...others, entry], null, 2));
}
