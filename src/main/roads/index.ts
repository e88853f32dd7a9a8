import type { ServerRoads } from '../services/servers/running';
import { serverIsOnline, startServer } from './start-server';
import { beforeServerStops, stopServer } from './stop-server';

export { createServer } from './create-server';

/** What a server goes through from its start to its end. */
export const serverRoads: ServerRoads = {
  start: startServer,
  online: serverIsOnline,
  beforeStop: beforeServerStops,
  stop: stopServer,
};
