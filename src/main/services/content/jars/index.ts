/*
 * Answers the IPC request for a jar's dependency report: the handler looks up the server's folder
 * by its id, and the check then works on that folder alone.
 */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handlePlain } from '../../../channels';
import { getServerRecord } from '../../servers/list';
import { checkServerModDependencies } from './dependency-report';

export { checkServerModDependencies } from './dependency-report';

export function registerJarHandlers(): void {
  handlePlain(IPC_CHANNELS.CHECK_SERVER_MOD_DEPENDENCIES, async (_event, { serverId, fileName, isPaper }) => {
    const folder = (await getServerRecord(serverId))?.serverPath;
    // An unknown id and a record with an empty path both end here.
    if (!folder) throw new Error('Server not found');
    return { data: await checkServerModDependencies(folder, fileName, isPaper) };
  });
}
