import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { TunnelType } from '#shared/types/tunnels';

const LONGEST_NAME = 32;

/** The part of a name that the tunnel service takes; empty when nothing of it is left. */
const readableName = (name: string): string => name.replace(/[^ -~]/g, '').trim();

/** What a server's tunnel of a kind is called on the service's site; null when the server's name is of no use there. */
export function sanitizeTunnelName(serverName: string | undefined, tunnelType: TunnelType): string | null {
  const name = readableName(serverName ?? '');
  const suffix = (TUNNEL_KINDS[tunnelType] ?? TUNNEL_KINDS['minecraft-java']).suffix;
  return name ? `${name} - ${suffix}`.slice(0, LONGEST_NAME) : null;
}

export const shortName = (name: string): string => readableName(name).slice(0, LONGEST_NAME).trim();
