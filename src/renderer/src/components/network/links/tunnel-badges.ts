import type { TunnelType } from '#shared/types/tunnels';

/** Short names of the tunnel types. */
export const TYPE_BADGES = {
  'minecraft-java': 'tunnels.row.badgeJava',
  nethernet: 'tunnels.row.badgeNethernet',
  'minecraft-bedrock': 'tunnels.row.badgeRawUdp',
  'mc-simple-voice-chat': 'tunnels.row.badgeVoice',
  'raw-tcp': 'tunnels.row.badgeRawTcp',
  'raw-tcp-udp': 'tunnels.row.badgeRawTcpUdp',
} as const satisfies Record<TunnelType, string>;

/** Shorter names for narrow columns. */
export const SHORT_TYPE_BADGES = {
  'minecraft-java': 'tunnels.typeDialog.badges.java',
  nethernet: 'tunnels.typeDialog.badges.nethernet',
  'minecraft-bedrock': 'tunnels.typeDialog.badges.rawUdp',
  'mc-simple-voice-chat': 'tunnels.typeDialog.badges.voice',
  'raw-tcp': 'tunnels.typeDialog.badges.tcp',
  'raw-tcp-udp': 'tunnels.typeDialog.badges.tcpUdp',
} as const satisfies Record<TunnelType, string>;
