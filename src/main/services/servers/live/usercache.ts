import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { inAnsweringFolder } from '#node/folders/answering';
import { exists } from '#node/places';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { readList } from './player-rows';

const DNS_NAMESPACE = Buffer.from('6ba7b8109dad11d180b400c04fd430c8', 'hex');
const WEEK_MS = 7 * 86_400_000;

/** The UUID, made of a name, under which the usercache of a Java server knows a Bedrock player. */
export function floodgateUuid(id: string): string {
  const bytes = createHash('sha1').update(DNS_NAMESPACE).update(`Floodgate-${id}`).digest().subarray(0, 16);
  bytes.writeUInt8((bytes.readUInt8(6) & 0x0f) | 0x50, 6);
  bytes.writeUInt8((bytes.readUInt8(8) & 0x3f) | 0x80, 8);
  return bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

/** As the game writes it: "2024-01-05 12:34:56.789 +0000" */
const gameTime = (time: number): string =>
  new Date(time).toISOString().replace('T', ' ').replace('Z', ' +0000');

async function hasGeyser(folder: string): Promise<boolean> {
  const jars = ['Geyser-Spigot.jar', 'Floodgate-Spigot.jar'];
  const found = await Promise.all(jars.map((jar) => exists(join(folder, 'plugins', jar))));
  return found.every(Boolean);
}

const writes = new SerialQueue();

/**
 * Adds a Bedrock player to the `usercache.json` of a Bedrock server, or of a Java server that lets them in by plugins.
 * All other entries stay as they are.
 */
export function addToUsercache(folder: string, isBedrock: boolean, id: string, name: string): Promise<void> {
  // All servers share the queue: one on a drive that is away must not keep the others waiting.
  return writes.run(() => inAnsweringFolder(folder, () => add(folder, isBedrock, id, name)));
}

async function add(folder: string, isBedrock: boolean, id: string, name: string): Promise<void> {
  if (!(await exists(folder)) || !(isBedrock || (await hasGeyser(folder)))) return;
  const key = isBedrock ? 'xuid' : 'uuid';
  const entry = isBedrock
    ? { xuid: id, name }
    : { name, uuid: floodgateUuid(id), expiresOn: gameTime(Date.now() + WEEK_MS) };
  const path = join(folder, 'usercache.json');
  const text = await readFile(path, 'utf8').catch((error) => {
    if (codeOf(error) === 'ENOENT') return '[]';
    throw error;
  });
  const entries = readList(text || '[]');
  if (!entries) throw new Error(`${path} is not a list`);
  const ownId = Reflect.get(entry, key);
  const others = entries.filter((each) => (each as Record<string, unknown> | null)?.[key] !== ownId);
  await replaceFile(path, JSON.stringify([...others, entry], null, 2));
}
