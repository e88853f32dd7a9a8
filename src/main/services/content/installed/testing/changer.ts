// Changes the mods of a server in a separate process and prints the resulting list, so that tests can kill it at any
// step.
import type { ContentToAdd } from '#shared/types/content';
import {
  askService,
  getOrSpawnMcConnectionForServerId,
  stopAllMcServers,
} from '../../../servers/control-service';
import { getServerRecord } from '../../../servers/list';
import { finishRemovals, installMods } from '..';
import { removeMod } from '../install';
import { syncServerModFilesInternal } from '../jars';

interface Change {
  readonly serverId: string;
  readonly install?: ContentToAdd;
  readonly remove?: string;
}

/**
 * The change arrives as JSON in the last command line argument, for example
 * `{"serverId":"a","remove":"b"}`; text that is not JSON throws here, before anything is changed.
 */
const { serverId, install, remove }: Change = JSON.parse(process.argv.at(-1) ?? '');

async function list(): Promise<void> {
  await syncServerModFilesInternal(serverId);
  const { required_mods = [] } = (await getServerRecord(serverId)) ?? {};
  console.log(JSON.stringify(required_mods.map(({ source, id }) => `${source} ${id}`)));
}

await finishRemovals();
/**
 * If both are given, `install` wins and `remove` is ignored. With neither, `work` is undefined and
 * the process only prints the lists.
 */
const work = install
  ? installMods(serverId, [install], 'server')
  : remove && removeMod(serverId, { source: 'modrinth', id: remove }, 'server');
// A failed change is printed, not thrown, so the lists below still show what it left behind.
await Promise.resolve(work).catch((error) => console.log(error));
await list();
await askService(await getOrSpawnMcConnectionForServerId(serverId), 'GET /mods');
await list();
await stopAllMcServers();
process.exit();
