import type { ServerRecord, ServerTunnelLink } from '../types/server-record';
import type { TunnelType } from '../types/tunnels';
import { isBedrockServer } from './crossplay';

/* Which tunnels a server has, and which of them is the main one for whom. */

type Links = readonly ServerTunnelLink[];
export type MainFlag = 'mainJava' | 'mainBedrock' | 'mainVoiceChat';

const MAIN_FLAGS: Readonly<Record<TunnelType, { readonly java?: MainFlag; readonly bedrock?: MainFlag }>> = {
  'minecraft-java': { java: 'mainJava', bedrock: 'mainJava' },
  // Geyser takes players through NetherNet alone, a Bedrock server through a plain port alone.
  nethernet: { java: 'mainBedrock' },
  'minecraft-bedrock': { bedrock: 'mainBedrock' },
  'mc-simple-voice-chat': { java: 'mainVoiceChat', bedrock: 'mainVoiceChat' },
  'raw-tcp': {},
  'raw-tcp-udp': {},
};

/** What a tunnel of this kind can be the main one for, if anything. */
export const mainFlagOf = (
  tunnelType: TunnelType | undefined,
  server: Pick<ServerRecord, 'id' | 'serverType'>,
): MainFlag | undefined =>
  tunnelType && MAIN_FLAGS[tunnelType]?.[isBedrockServer(server) ? 'bedrock' : 'java'];

/** Adds a tunnel at the end. The first one that players can use in some way is the main one for that. */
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

/** Makes a tunnel the only main one of its kind, or leaves the server without one. */
export const withMain = (links: Links, tunnelId: string, flag: MainFlag, isMain: boolean): Links =>
  links.map((link) => {
    if (link.tunnelId === tunnelId) return { ...link, [flag]: isMain };
    return isMain && link[flag] ? { ...link, [flag]: false } : link;
  });
