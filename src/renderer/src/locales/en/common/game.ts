export const game = {
  joining: {
    running: 'Minecraft is running',
    fetching: 'Downloading and starting Minecraft. The first time takes a few minutes.',
    cancelFailed: 'Failed to cancel the launch',
    log: 'What the game says',
    crashed: 'Minecraft has closed by itself',
    crashedDesc: 'Its last lines often name the reason, such as a mod that does not fit.',
    ownWhitelist:
      'This account is not on the whitelist of your own server. Add it in the Players tab, then join again.',
    ownWhitelistHere: 'This account is not on the whitelist of this server.',
    addAndJoin: 'Add {{player}} and Join',
    forgetAccount: 'Remove from This Computer',
    forgetOther: 'Remove Another Account',
    notAvailable: 'Server not available',
    offline: 'Server is offline',
    bedrock: 'This server is for Minecraft: Bedrock Edition, which joins it by its address',
    noAddress: 'Server has no public address to join',
    hostWithoutAddress:
      'Another member hosts this server without a public address. To join, ask them to add a tunnel.',
    whitelistNeedsAccount: 'Whitelist is enabled, Minecraft account required',
    onlineModeNeedsAccount: 'Online mode is enabled, Minecraft account required',
  },
} as const;
