import type { ServerRecord, ServerTunnelLink, StoredServer } from '../types/server-record';
import type { TunnelType } from '../types/tunnels';
import { isBedrockServer, isGeyserServer } from './crossplay';
import { hasVoiceChat } from './voice-chat';

/* The tunnels of a server, and the main tunnel for each kind of player. */

type Links = readonly ServerTunnelLink[];
export type MainFlag = 'mainJava' | 'mainBedrock' | 'mainVoiceChat';

const MAIN_FLAGS: Readonly<Record<TunnelType, { readonly java?: MainFlag; readonly bedrock?: MainFlag }>> = {
  'minecraft-java': { java: 'mainJava', bedrock: 'mainJava' },
  // Geyser supports only NetherNet tunnels, and a Bedrock server only plain ports.
  nethernet: { java: 'mainBedrock' },
  'minecraft-bedrock': { bedrock: 'mainBedrock' },
  'mc-simple-voice-chat': { java: 'mainVoiceChat', bedrock: 'mainVoiceChat' },
  'raw-tcp': {},
  'raw-tcp-udp': {},
};

/** The flag that a tunnel of this kind can have as a main tunnel, or undefined. */
export const mainFlagOf = (
  tunnelType: TunnelType | undefined,
  server: Pick<ServerRecord, 'id' | 'serverType'>,
): MainFlag | undefined =>
  tunnelType && MAIN_FLAGS[tunnelType]?.[isBedrockServer(server) ? 'bedrock' : 'java'];

/** The main tunnels that a server needs, so that all its players can join and talk to each other. */
export const mainTunnelsFor = (server: StoredServer): readonly MainFlag[] =>
  isBedrockServer(server)
    ? ['mainBedrock']
    : [
        'mainJava',
        ...(isGeyserServer(server) ? (['mainBedrock'] as const) : []),
        ...(hasVoiceChat(server) ? (['mainVoiceChat'] as const) : []),
      ];

export const missingMainTunnels = (server: StoredServer): readonly MainFlag[] =>
  mainTunnelsFor(server).filter((flag) => !server.tunnels?.some((link) => link[flag]));

/** Adds a tunnel at the end. The first tunnel for a kind of player becomes the main one. */
export function withLink(links: Links, tunnelId: string, flag: MainFlag | undefined): Links {
  const others = withoutLink(links, tunnelId);
  const isFirst = (each: MainFlag) => flag === each && !others.some((link) => link[each] === true);
  return [
    ...others,
    {
      tunnelId,
      mainJava: isFirst('mainJava'),
      mainBedrock: isFirst('mainBedrock'),
      mainVoiceChat: isFirst('mainVoiceChat'),
    },
  ];
}

export const withoutLink = (links: Links, tunnelId: string): Links =>
  links.filter((link) => link.tunnelId !== tunnelId);

/** Makes a tunnel the only main one of its kind, or removes that flag. */
export const withMain = (links: Links, tunnelId: string, flag: MainFlag, isMain: boolean): Links =>
  links.map((link) => {
    if (link.tunnelId === tunnelId) return { ...link, [flag]: isMain };
    return isMain && link[flag] ? { ...link, [flag]: false } : link;
  });
