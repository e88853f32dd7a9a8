import type { TunnelInfo, TunnelType } from '../types/tunnels';
import type { Protocol } from './server-kinds';

interface TunnelKind {
  /** The account limits that a tunnel of this kind counts towards. */
  readonly quota: readonly Protocol[];
  /** The protocols of the local program. Empty: any program may use the port. */
  readonly listens: readonly Protocol[];
  /** The default port of such servers. */
  readonly usualPort: number;
  /** Added to the tunnel's name, to distinguish the tunnels of one server on the service's website. */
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

/** The public port for Bedrock players behind a NetherNet tunnel, whatever port the tunnel itself uses. */
export const NETHERNET_PORT = 19132;

/** The port that players enter. */
export const playersPortOf = ({
  tunnelType,
  portStart,
}: Partial<Pick<TunnelInfo, 'tunnelType' | 'portStart'>>): number | undefined =>
  tunnelType === 'nethernet' ? NETHERNET_PORT : (portStart ?? undefined);

/** Whether a public address only works for Bedrock players. */
export const isNetherNetAddress = (address: string | null | undefined): boolean =>
  address?.endsWith(`:${NETHERNET_PORT}`) === true;
