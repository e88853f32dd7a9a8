import type { AccountWorkflows } from '../services/online/account';
import { endSharing, leaveGroup } from '../services/online/shared-worlds';
import type { ServerWorkflows } from '../services/servers/running';
import { openAccount, signIn } from './sign-in';
import { signOut } from './sign-out';
import { serverIsOnline, startServer } from './start-server';
import { beforeServerStops, stopServer } from './stop-server';

export { createServer, prepareServer } from './create-server';

/** The workflows of a server from its start to its end. */
export const serverWorkflows: ServerWorkflows = {
  start: startServer,
  online: serverIsOnline,
  beforeStop: beforeServerStops,
  stop: stopServer,
};

/** The workflows of an account on this computer. */
export const accountWorkflows: AccountWorkflows = {
  signIn,
  open: openAccount,
  signOut,
  leaveGroup,
  endSharing,
};
