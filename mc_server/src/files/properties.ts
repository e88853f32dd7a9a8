import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { config } from '../configuration';

const file = () => join(config().serverDir, 'server.properties');

/** A change starts from what the one before it has written. */
const changes = new SerialQueue();

/** Empty while there is no file. One that cannot be read fails: whoever took it for empty would write it anew. */
export async function readServerProperties(): Promise<string> {
  try {
    return await readFile(file(), 'utf8');
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return '';
    throw error;
  }
}

export const writeServerProperties = (text: string): Promise<void> =>
  changes.run(() => replaceFile(file(), text));

/** Writes what `change` makes of the text, unless that is the same. */
export const changeServerProperties = (change: (text: string) => string): Promise<void> =>
  changes.run(async () => {
    const text = await readServerProperties();
    const changed = change(text);
    if (changed !== text) await replaceFile(file(), changed);
  });

/** The port of the server as its properties name it, or the game's own. */
export async function readServerPort(): Promise<number> {
  const { properties } = parseServerPropertiesRobust(await readServerProperties().catch(() => ''));
  const port = Number(properties['server-port']);
  return port > 0 ? port : 25565;
}
