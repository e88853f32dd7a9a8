import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readGameText } from '#node/game-text';
import type { PlayerRow } from '#shared/types/control/players';
import { config } from '../configuration';
import { readServerProperty } from '../files';

/** What determines the ids of a Java server's players: their accounts, their names, or a proxy before the server. */
export type IdSource = 'accounts' | 'names' | 'proxy';

/**
 * Ids that a server never gives to players: accounts have UUIDs of version 4, and ids made from names version 3.
 * Earlier versions of the application made version 5.
 */
const FOREIGN_IDS: Readonly<Record<IdSource, RegExp>> = {
  accounts: /^.{14}[35]/,
  names: /^.{14}[45]/,
  proxy: /^.{14}5/,
};

export const isForeignId = (uuid = '', source: IdSource): boolean => FOREIGN_IDS[source].test(uuid);

/**
 * Whether another account may have the name by now. The game asks for an account's id again after this time. Ids that
 * are not of accounts cannot be looked up.
 */
export const mayBeOutdated = ({ uuid = '', expiresOn = '' }: PlayerRow): boolean =>
  /^.{14}4/.test(uuid) && Date.parse(expiresOn) <= Date.now();

/** Whether the settings or the mods of the server connect it to a proxy that checks the players' accounts. */
async function isBehindProxy(): Promise<boolean> {
  const { serverDir } = config();
  const { parse } = await import('#node/yaml');
  const read = async (name: string) => {
    try {
      return parse(await readGameText(join(serverDir, name)));
    } catch {
      return undefined;
    }
  };
  const spigot = (await read('spigot.yml'))?.settings;
  const paper = (await read('config/paper-global.yml'))?.proxies;
  const formerPaper = (await read('paper.yml'))?.settings; // before 1.19
  const velocity = paper?.velocity ?? formerPaper?.['velocity-support'];
  if (velocity?.enabled === true) return velocity['online-mode'] !== false;
  if (spigot?.bungeecord === true) {
    return (paper?.['bungee-cord']?.['online-mode'] ?? formerPaper?.['bungee-online-mode']) !== false;
  }
  const mods = await readdir(join(serverDir, 'mods')).catch(() => []);
  return mods.some((name) => /(?:proxy|velocity|bungee).*\.jar$/i.test(name));
}

export async function findIdSource(): Promise<IdSource> {
  const onlineMode = (await readServerProperty('online-mode')) ?? 'true';
  if (onlineMode.toLowerCase() === 'true') return 'accounts'; // the game reads any other value as false
  return (await isBehindProxy()) ? 'proxy' : 'names';
}
