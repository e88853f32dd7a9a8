import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { TunnelType } from '#shared/types/tunnels';

const MAX_NAME_LENGTH = 32;

/** Removes the characters that the tunnel service does not accept. May return an empty text. */
const readableName = (name: string): string => name.replace(/[^ -~]/g, '').trim();

/** The name of a server's tunnel on the service's website; null when the server's name has no usable characters. */
export function sanitizeTunnelName(serverName: string | undefined, tunnelType: TunnelType): string | null {
  const name = readableName(serverName ?? '');
  const suffix = (TUNNEL_KINDS[tunnelType] ?? TUNNEL_KINDS['minecraft-java']).suffix;
  return name ? `${name} - ${suffix}`.slice(0, MAX_NAME_LENGTH) : null;
}

export const shortName = (name: string): string => readableName(name).slice(0, MAX_NAME_LENGTH).trim();
