import { application } from '../../application';
import { broadcastServerListUpdated } from '../broadcast';
import { safeUpdateTrayMenu } from '../tray';
import { ServerList } from './serverList';

const serverList = new ServerList(application.userDataDir);
serverList.onChange((servers) => {
  broadcastServerListUpdated(servers);
  safeUpdateTrayMenu();
});

/** All servers; none when the list cannot be read, which `isServerListComplete` tells apart. */
export const readServerList = () => serverList.read().catch(() => []);

/** Fails while the list cannot be read. */
export const getServerRecord = (serverId: string) => serverList.find(serverId);

export const updateServerInList: ServerList['update'] = (serverId, change) =>
  serverList.update(serverId, change);
export const changeServerList: ServerList['change'] = (change) => serverList.change(change);
export const onServerListChange: ServerList['onChange'] = (listener) => serverList.onChange(listener);

/** Never waits and never reads the disk: false before the list was read. */
export const isBedrockServerId = (serverId: string): boolean =>
  serverList.snapshot.find(({ id }) => id === serverId)?.serverType === 'bedrock';
