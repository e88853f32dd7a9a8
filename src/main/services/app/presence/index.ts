/* What the player does with the application, on their Discord profile. None of this ever fails. */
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
/** Counts the starts and ends: one that was overtaken gives way. */
let turn = 0;

const complain = (error: unknown) => console.warn('[DiscordRPC] Discord RPC error:', messageOf(error));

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

/** Shows what runs now, as far as the player wants that to be seen. */
export async function updateDiscordActivity(): Promise<void> {
  if (!discord) return;
  try {
    const servers = await onlineServers();
    // Read last: what was just switched off must not be shown once more.
    const preferences = userPreferencesService.getSnapshot();
    const site = `https://${services().webDomain}`;
    discord?.show(activityOf(servers, preferences, { startedAt, site }));
  } catch (error) {
    complain(error);
  }
}

/** Connects to the Discord program, if it runs. One that is started later is not looked for. */
export async function initializeDiscordRPC(): Promise<void> {
  await shutdownDiscordRPC();
  const { discordApplicationId } = services();
  if (!discordApplicationId) return;
  const ours = turn;
  try {
    const opened = await openDiscord(discordApplicationId, (why) => {
      complain(why);
      if (ours === turn) void shutdownDiscordRPC();
    });
    if (!opened) return;
    if (ours !== turn) return await opened.close();
    discord = opened;
  } catch (error) {
    return complain(error);
  }
  startedAt = Date.now();
  heartbeat = setInterval(() => void updateDiscordActivity(), HEARTBEAT_MS).unref();
  stopFollowing = userPreferencesService.onChange(({ key }) => {
    if (PREFERENCES.includes(key)) void updateDiscordActivity();
  });
  await updateDiscordActivity();
}

/** Takes the activity off the profile. */
export async function shutdownDiscordRPC(): Promise<void> {
  turn += 1;
  clearInterval(heartbeat);
  stopFollowing();
  const open = discord;
  discord = undefined;
  await open?.close();
}
