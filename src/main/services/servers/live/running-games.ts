import type { ParsedServerProperties } from '#shared/rules/server-properties';
import type { StoredServer } from '#shared/types/server-record';
import { setCachedServerStatus } from './live-status';

/*
 * What the games that run were started with. Records and properties may say other things by now, for the next start:
 * who tells others of a running server asks here.
 */

/** What a player needs to know of a server to join it. */
type GameFields = Pick<
  StoredServer,
  'serverType' | 'version' | 'loaderType' | 'loaderVersion' | 'required_mods' | 'vezorivariveContentEnabled'
>;

type Properties = ParsedServerProperties['properties'];

interface RunningGame {
  readonly fields: GameFields;
  readonly properties: Properties;
}

const games = new Map<string, RunningGame>();

/** Undefined for a server whose game was not started by this run of the application. */
export const runningGame = (serverId: string): RunningGame | undefined => games.get(serverId);

export const forgetRunningGame = (serverId: string): boolean => games.delete(serverId);

/** Keeps in mind with what a game is started, and tells the window where it listens. */
export function noteRunningGame(server: StoredServer, properties: Properties): void {
  const { id, serverType, version, loaderType, loaderVersion, required_mods } = server;
  const { vezorivariveContentEnabled } = server;
  const fields = {
    serverType,
    version,
    loaderType,
    loaderVersion,
    required_mods,
    vezorivariveContentEnabled,
  };
  games.set(id, { fields, properties });
  const port = Number(properties['server-port']);
  const protocol = serverType === 'bedrock' ? 'bedrock' : 'java';
  if (port > 0) setCachedServerStatus({ serverId: id, ports: { [protocol]: port } });
}

/** A server as it runs, or as its next start will make it. */
export const asItRuns = <Server extends StoredServer>(server: Server): Server => ({
  ...server,
  ...games.get(server.id)?.fields,
});
