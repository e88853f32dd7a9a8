export const game = {
  joining: {
    launching: 'Launching Minecraft',
    cancelFailed: 'Failed to cancel the launch',
    log: 'What the game says',
    crashed: 'Minecraft has closed by itself',
    crashedDesc: 'Its last lines often name the reason, such as a mod that does not fit.',
    ownWhitelist:
      'This account is not on the whitelist of your own server. Add it in the Players tab, then join again.',
    forgetAccount: 'Remove from This Computer',
    notAvailable: 'Server not available',
    offline: 'Server is offline',
    bedrock: 'This server is for Minecraft: Bedrock Edition, which joins it by its address',
    noAddress: 'Server has no public address to join',
    whitelistNeedsAccount: 'Whitelist is enabled, Minecraft account required',
    onlineModeNeedsAccount: 'Online mode is enabled, Minecraft account required',
  },
} as const;
