import { editionOf } from '#shared/rules/server-kinds';
import type { ParsedServerProperties } from '#shared/rules/server-properties';
import type { StoredServer } from '#shared/types/server-record';
import { addLogLineListener } from './console-log';
import { setCachedServerStatus } from './live-status';

/*
 * The settings with which running games were started. The user may have changed record and properties since, for the
 * next start, so data for players must come from here.
 */

/** The fields that players need to join a server. */
type GameFields = Pick<
  StoredServer,
  'serverType' | 'version' | 'loaderType' | 'loaderVersion' | 'required_mods' | 'vezorivariveContentEnabled'
>;

type Properties = ParsedServerProperties['properties'];

interface RunningGame {
  readonly fields: GameFields;
  readonly properties: Properties;
  readonly stopListening: () => void;
}

const games = new Map<string, RunningGame>();

/** The settings of a running game; undefined if this run of the application has not started it. */
export const getRunningGame = (serverId: string): RunningGame | undefined => games.get(serverId);

export function forgetRunningGame(serverId: string): void {
  games.get(serverId)?.stopListening();
  games.delete(serverId);
}

/** How the game answers "whitelist on" and "whitelist off", which apply at once. A player's message has another form. */
const WHITELIST_SWITCH =
  /\]: (?:\[\w+: )?(?:Whitelist is now turned|Turned) (on|off)(?: the whitelist)?\]?\s*$/;

function applyWhitelistSwitch(serverId: string, line: string): void {
  const state = WHITELIST_SWITCH.exec(line)?.[1];
  const game = games.get(serverId);
  if (!state || !game) return;
  games.set(serverId, { ...game, properties: { ...game.properties, 'white-list': state === 'on' } });
}

/** Remembers the settings of a started game, and publishes its port. */
export function setRunningGame(server: StoredServer, properties: Properties): void {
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
  games.get(id)?.stopListening();
  const stopListening = addLogLineListener(id, (line) => applyWhitelistSwitch(id, line));
  games.set(id, { fields, properties, stopListening });
  const port = Number(properties['server-port']);
  const protocol = editionOf(serverType);
  if (port > 0) setCachedServerStatus({ serverId: id, ports: { [protocol]: port } });
}

/** Changes what players need to join, for details that are known only after the start. */
export function updateRunningGame(serverId: string, change: Partial<GameFields>): void {
  const game = games.get(serverId);
  if (game) games.set(serverId, { ...game, fields: { ...game.fields, ...change } });
}

/** The server with the settings of its running game, or unchanged if it is not running. */
export const withRunningGameFields = <Server extends StoredServer>(server: Server): Server => ({
  ...server,
  ...games.get(server.id)?.fields,
});
