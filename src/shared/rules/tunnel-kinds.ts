import type { TunnelInfo, TunnelType } from '../types/tunnels';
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

/** Bedrock players find the server behind a NetherNet tunnel at this port, whatever the tunnel itself uses. */
export const NETHERNET_PORT = 19132;

/** The port that players enter. */
export const playersPortOf = ({
  tunnelType,
  portStart,
}: Partial<Pick<TunnelInfo, 'tunnelType' | 'portStart'>>): number | undefined =>
  tunnelType === 'nethernet' ? NETHERNET_PORT : (portStart ?? undefined);

/** Whether the public address of a server leads Bedrock players to it, and nobody else. */
export const isNetherNetAddress = (address: string | null | undefined): boolean =>
  address?.endsWith(`:${NETHERNET_PORT}`) === true;
