/*
 * Turns the list of running servers and the player's preferences into the status that Discord
 * displays. activityOf first decides whether there is a status at all, then lets describe choose
 * the texts for no, one or several servers, and adds images, start time and link. maxPlayersOf
 * runs earlier, while the caller builds the list of servers. Results depend on the arguments
 * alone, as no state is kept here.
 */
import { serverKindOf } from '#shared/rules/server-kinds';
import type { PreferenceSnapshot } from '#shared/types/preferences';

/** A status on the player's profile, in the format of Discord's client. */
export interface Activity {
  readonly details: string;
  readonly state?: string;
  readonly timestamps: { readonly start: number };
  readonly assets: {
    readonly large_image: string;
    readonly large_text: string;
    readonly small_image?: string;
    readonly small_text?: string;
  };
  readonly buttons?: readonly { readonly label: string; readonly url: string }[];
}

export interface OnlineServer {
  readonly name: string;
  readonly serverType?: string;
  readonly isModpack?: boolean;
  readonly version?: string;
  readonly players: number;
  readonly maxPlayers: number;
}

const PRODUCT = 'VezorIvarive';
const SEPARATOR = ' • ';
const DEFAULT_MAX_PLAYERS = 20;
/** Discord refuses longer texts. */
const MAX_TEXT_LENGTH = 128;

/**
 * The ellipsis counts towards the limit: 200 characters with a limit of 128 become 127 and the
 * ellipsis.
 */
const truncate = (text: string, most = MAX_TEXT_LENGTH): string =>
  text.length > most ? `${text.slice(0, most - 1)}…` : text;

function formatServerType(serverType?: string, isModpack?: boolean): string {
  // Being a modpack wins over the server type, so a modpack on Paper is labelled "Modpack".
  if (isModpack) return 'Modpack';
  return serverKindOf(serverType)?.label ?? 'Minecraft';
}

const labelOf = ({ serverType, isModpack }: OnlineServer): string => formatServerType(serverType, isModpack);

/** The server's properties come first; its record is used only when they contain no value. */
export function maxPlayersOf(
  properties: Readonly<Record<string, unknown>> | undefined,
  recorded: unknown,
): number {
  // A key that is present decides even when its value is unusable: "many" with a record of 5 gives
  // 20, not 5.
  const value = properties && 'max-players' in properties ? properties['max-players'] : recorded;
  // Number() turns null and blank text into 0, so these are sorted out before the conversion.
  const isGiven = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  return isGiven && Number.isFinite(Number(value)) ? Number(value) : DEFAULT_MAX_PLAYERS;
}

function describe(servers: readonly OnlineServer[]): Pick<Activity, 'details' | 'state'> & {
  readonly small?: string;
} {
  const [server, ...others] = servers;
  if (!server) return { details: `Browsing ${PRODUCT}` };
  if (others.length === 0) {
    const { name, players, maxPlayers, version } = server;
    // The count is built first, so that a long name is shortened and the count stays whole. " •
    // (3/10)" takes 9 characters, which leaves 119 for the name.
    const count = `${SEPARATOR}(${players}/${maxPlayers})`;
    return {
      details: 'Running Server',
      state: truncate(name, MAX_TEXT_LENGTH - count.length) + count,
      small: [labelOf(server), ...(version ? [`v${version}`] : [])].join(SEPARATOR),
    };
  }
  const total = servers.reduce((sum, { players }) => sum + players, 0);
  // The set drops repeated labels and keeps their first order: two Paper servers give "Paper"
  // once.
  const labels = [...new Set(servers.map(labelOf))].join(', ');
  return {
    details: `Running ${servers.length} Servers`,
    state: `${labels}${SEPARATOR}${total} ${total === 1 ? 'player' : 'players'}`,
    small: 'Multiple Servers',
  };
}

/** What other Discord users see. Undefined when the player has switched the status off. */
export function activityOf(
  servers: readonly OnlineServer[],
  preferences: Partial<PreferenceSnapshot>,
  { startedAt, site }: { readonly startedAt: number; readonly site: string },
): Activity | undefined {
  // A missing preference counts as switched on here, whereas the link below needs an explicit
  // true.
  if (preferences.discordPresenceEnabled === false) return undefined;
  const isHidden = preferences.discordShowServers === false;
  const { details, state, small } = isHidden ? { details: PRODUCT } : describe(servers);
  return {
    details,
    ...(state && { state: truncate(state) }),
    timestamps: { start: startedAt },
    assets: {
      large_image: 'logo_large',
      large_text: PRODUCT,
      ...(servers.length > 0 && { small_image: 'online_icon' }),
      ...(small && { small_text: truncate(small) }),
    },
    ...(preferences.discordShowSiteLink === true && { buttons: [{ label: 'Visit Site', url: site }] }),
  };
}
