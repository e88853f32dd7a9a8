import type { FailureCode } from '#shared/texts/failures';

/** Geyser reads its tunnel only at a start, which also updates its settings. */
export const GEYSER_NEEDS_RESTART: readonly (FailureCode | undefined)[] = [
  'bedrockNeedsRestart',
  'bedrockTunnelGone',
];

export const SOLVED_BY_RESTART: readonly (FailureCode | undefined)[] = [
  ...GEYSER_NEEDS_RESTART,
  'voiceChatNeedsRestart',
  'voiceChatTunnelGone',
  'bedrockAddressChanged',
];
