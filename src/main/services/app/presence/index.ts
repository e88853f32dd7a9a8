/* Shows what the player runs as their status on Discord. No function here throws. */
import { messageOf } from '#node/errors';
import { services } from '#node/services';
import { readServerList } from '../../servers/list';
import { getCachedServerStatus } from '../../servers/live';
import { getCachedServerProperties } from '../../servers/properties';
import { userPreferencesService } from '../preferences';
import { activityOf, maxPlayersOf, type OnlineServer } from './activity';
import { type Discord, openDiscord } from './discord';

const HEARTBEAT_MS = 30_000;
const PREFERENCES = ['discordPresenceEnabled', 'discordShowServers', 'discordShowSiteLink'];

let discord: Discord | undefined;
let startedAt = 0;
let heartbeat: NodeJS.Timeout | undefined;
let stopFollowing = () => {};
/** Counts starts and stops, so that a start that was overtaken can end itself. */
let generation = 0;

const logError = (error: unknown) => console.warn('[DiscordRPC] Discord RPC error:', messageOf(error));

async function onlineServers(): Promise<readonly OnlineServer[]> {
  return (await readServerList()).flatMap(({ id, name, serverType, isModpack, version, maxPlayers }) => {
    const live = getCachedServerStatus(id);
    if (live?.status !== 'online') return [];
    return {
      name,
      serverType,
      isModpack,
      version: live.version ?? version,
      players: live.onlinePlayers?.length ?? 0,
      maxPlayers: maxPlayersOf(getCachedServerProperties(id), maxPlayers),
    };
  });
}

/** Shows the running servers on Discord, as far as the player's settings allow it. */
export async function updateDiscordActivity(): Promise<void> {
  if (!discord) return;
  try {
    const servers = await onlineServers();
    // Read last, so that a setting that was just switched off is respected.
    const preferences = userPreferencesService.getSnapshot();
    const site = `https://${services().webDomain}`;
    discord?.show(activityOf(servers, preferences, { startedAt, site }));
  } catch (error) {
    logError(error);
  }
}

/** Connects to Discord if it is running. A Discord that starts later is not detected. */
export async function initializeDiscordRPC(): Promise<void> {
  await shutdownDiscordRPC();
  const { discordApplicationId } = services();
  if (!discordApplicationId) return;
  const ownGeneration = generation;
  try {
    const opened = await openDiscord(discordApplicationId, (why) => {
      logError(why);
      if (ownGeneration === generation) void shutdownDiscordRPC();
    });
    if (!opened) return;
    if (ownGeneration !== generation) return await opened.close();
    discord = opened;
  } catch (error) {
    return logError(error);
  }
  startedAt = Date.now();
  heartbeat = setInterval(() => void updateDiscordActivity(), HEARTBEAT_MS).unref();
  stopFollowing = userPreferencesService.onChange(({ key }) => {
    if (PREFERENCES.includes(key)) void updateDiscordActivity();
  });
  await updateDiscordActivity();
}

/** Removes the status from Discord and disconnects. */
export async function shutdownDiscordRPC(): Promise<void> {
  generation += 1;
  clearInterval(heartbeat);
  stopFollowing();
  const open = discord;
  discord = undefined;
  await open?.close();
}
