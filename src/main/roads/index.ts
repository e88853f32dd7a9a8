import type { AccountRoads } from '../services/online/account';
import { endGroup, leaveGroup } from '../services/online/shared-worlds';
import type { ServerRoads } from '../services/servers/running';
import { openAccount, signIn } from './sign-in';
import { signOut } from './sign-out';
import { serverIsOnline, startServer } from './start-server';
import { beforeServerStops, stopServer } from './stop-server';

export { createServer, prepareServer } from './create-server';

/** What a server goes through from its start to its end. */
export const serverRoads: ServerRoads = {
  start: startServer,
  online: serverIsOnline,
  beforeStop: beforeServerStops,
  stop: stopServer,
};

/** What an account goes through on this computer. */
export const accountRoads: AccountRoads = {
  signIn,
  open: openAccount,
  signOut,
  leaveGroup,
  endGroup,
};
