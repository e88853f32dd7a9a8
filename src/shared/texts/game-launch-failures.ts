/** Failures of starting the game and of joining with it. Part of the table of all failures. */
export const GAME_LAUNCH_FAILURES = {
  launcherMissing:
    'PortableMC binary not found at: {{path}}\nIt comes with VezorIvarive. Look whether an antivirus program has taken it away, and install VezorIvarive again.',
  launcherUnsupported: 'Unsupported platform: {{platform}}. Supported platforms are: win32, darwin, linux.',
  launcherAccountNotWritten: 'Failed to write PortableMC MSA database: {{detail}}',
  launcherEndedSilently:
    'The program that starts Minecraft ended without a message (exit code {{exitCode}}). Join again. If that does not help, install VezorIvarive again.',
  gameNotLaunched:
    'Minecraft could not be fetched or started. Look at your internet connection, then join again.\n{{detail}}',
  playerBanned: 'You are banned from this server.',
  playerNotWhitelisted:
    'You are not whitelisted on this server. Would you like to request to be whitelisted?',
  gameVersionUnclear:
    'It is not known with which Minecraft version and loader {{server}} is played. Ask its owner to open it once in VezorIvarive, then join again.',
  joinAddressUnclear:
    '"{{address}}" cannot be the address of {{server}}. Ask its owner for the right one, and join with that.',
  clientModMissing:
    '{{server}} is played with {{name}}, which no catalogue has. Ask its owner for the file, put it into {{folder}} and join again.\nmissing: {{name}} {{hint}}',
  clientModNotFetched:
    '{{name}} was not downloaded: its page on CurseForge was closed before. Press "Try Again" to open the page again.',
  clientModGone:
    '{{name}} is no longer on Modrinth. Ask the owner of the server to replace or remove it, then join again.',
  clientModWithoutVersions: 'No versions for {{project}} on {{version}} (loader={{loader}}).',
  clientModWithoutFile: 'File not found for {{project}} on {{version}} (loader={{loader}}).',
  clientPackOfFile:
    '{{server}} is played with the modpack {{name}}, which was made from a file. Ask its owner for that file (.mrpack or .zip), put it into {{folder}} and join again.',
  clientPackWithoutIds: '[mrpack] missing projectId or versionId',
  clientPackWithoutFile: '[mrpack] version has no downloadable file',
  clientPackFileFailed: '[mrpack] failed: {{path}}',
  clientPackWithoutFileId: '[CF pack] missing fileID',
  clientPackByHand: '[CF pack] Modpack ZIP requires manual download from CurseForge',
} as const;
