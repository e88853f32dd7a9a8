import type { TunnelType } from '../types/tunnels';
import type { Protocol } from './server-kinds';

interface TunnelKind {
  /** Which of the account's allowances a tunnel of this kind uses. */
  readonly quota: readonly Protocol[];
  /** What listens on this computer where it leads to. Empty: its port may belong to anything. */
  readonly listens: readonly Protocol[];
  /** Where such servers usually listen. */
  readonly usualPort: number;
  /** Ends the tunnel's name, so that the tunnels of one server can be told apart on the service's site. */
  readonly suffix: string;
}

export const TUNNEL_KINDS: Readonly<Record<TunnelType, TunnelKind>> = {
  'minecraft-java': { quota: ['tcp'], listens: ['tcp'], usualPort: 25565, suffix: 'Java' },
  'minecraft-bedrock': { quota: ['udp'], listens: ['udp'], usualPort: 19132, suffix: 'UDP' },
  nethernet: { quota: ['udp'], listens: ['udp'], usualPort: 19132, suffix: 'Bedrock' },
  'mc-simple-voice-chat': { quota: ['udp'], listens: ['udp'], usualPort: 24454, suffix: 'Voice' },
  'raw-tcp': { quota: ['tcp'], listens: [], usualPort: 25565, suffix: 'TCP' },
  'raw-tcp-udp': { quota: ['tcp', 'udp'], listens: [], usualPort: 25565, suffix: 'TCP+UDP' },
};

export const isTunnelType = (value: unknown): value is TunnelType =>
  typeof value === 'string' && Object.hasOwn(TUNNEL_KINDS, value);

const uses = (protocol: Protocol) => (tunnelType: string | undefined) =>
  isTunnelType(tunnelType) && TUNNEL_KINDS[tunnelType].quota.includes(protocol);

export const isTcpQuotaTunnelType = uses('tcp');
export const isUdpQuotaTunnelType = uses('udp');
