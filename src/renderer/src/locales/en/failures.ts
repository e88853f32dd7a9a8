import { FAILURES, type FailureCode } from '#shared/texts/failures';

/** Texts for players where the host's answer is written for programs that call it. */
const PLAYER_TEXTS = {
  serverNotFound:
    'This server is no longer in your list. If you still see it there, restart the application.',
  serverWithoutFolder:
    'The folder of this server is unknown. Remove the server from your list, then create or add it again.',
  serverNotActive: 'This server is not running.',
  serverProgramMissing:
    'There is no server program to start in {{folder}}. Restore a backup of the whole server, or choose another version of Minecraft for it, then try again.',
  agreementRefused:
    'The server was not started, because you did not agree to the security advisory. Start it again to read the advisory once more.',
  noCompatibleBuild:
    'There is no {{name}} for Minecraft {{version}} with {{loader}}. Choose something else, or another version of Minecraft.',
  taskNotFound: 'This task no longer exists.',
  backupRunning: 'A backup of this server is being made already. Wait until that is finished.',
  backupFailed: 'The backup could not be made: {{detail}}',
  restoreFailed: 'The backup could not be restored: {{detail}}',
  logReportRefused: 'The service for shared logs has not accepted them. Try again later.',
  updaterNotActive: 'This installation does not update itself. Download the new version from our website.',
  updateFeedInvalid: 'The update service gave an unreadable answer. Try again later.',
  connectionOdd:
    'Something in this network answers in place of the internet. Open any page in your browser: you may have to sign in there.',

  javaPickUnreadable: 'The chosen file cannot be opened. Choose another one.',
  javaPickWithoutJava: 'There is no Java in this folder. Choose a folder that contains {{name}}.',
  javaPickInvalid: 'The chosen file is not Java. Choose another one.',
  javaPickNotRun: 'The chosen Java does not run on this computer. Choose another one.',

  geyserNotForType: 'Geyser does not run on servers of this type.',
  voiceChatWithoutAddress: 'The tunnel of the voice chat has no address yet. Try again in a minute.',

  notAWorld:
    'This is neither the folder of a world nor that of a server. Choose the folder that contains level.dat.',
  worldNotInServerFolder:
    'There is no world in the folder of this server. Choose the folder of the world itself.',
  worldIncomplete: 'This world is not complete, because {{missing}} is missing. Choose another copy of it.',
  archiveNotThere: 'The file of the world is no longer there. Choose it again.',
  archiveNotAFile: 'This is a folder. Choose a .mcworld file.',

  packWithoutIndex:
    'This file is no modpack from Modrinth, or it is damaged. Download it again, or choose another one.',
  packWithoutServer:
    'There is no server in this .zip. Choose the file that the makers of the modpack offer for servers, often called "server pack".',
  curseForgePackFileNotFetched:
    '{{name}} was not downloaded from CurseForge. Try again, and download the file on the page that opens.',
  curseForgeExtraWithoutSource: 'CurseForge offers no download of {{name}}. Choose another file.',
  curseForgeModWithoutSource:
    'CurseForge offers no download of {{name}}. Choose another version, or download the mod yourself and add its file.',
  curseForgePluginWithoutSource:
    'CurseForge offers no download of {{name}}. Choose another version, or download the plugin yourself and add its file.',
  curseForgePackWithoutSource:
    'The server files of {{name}} could not be downloaded from CurseForge. Try again, or choose another version.',

  signInWithoutSession: 'The account service has not signed you in. Try again.',
  signInLinkEmpty: 'This link cannot sign you in. Ask for a new one.',
  notAuthenticated: 'You are not signed in. Sign in, then try again.',
  setupNeedsSignIn: 'You are not signed in. Sign in, then add the server again.',
  pictureNotAnImage: 'This picture cannot be used. Choose another one.',
  websiteLinkMissing: 'The website did not accept your sign-in. Try again later.',

  minecraftAccountNotFound: 'This Minecraft account is no longer in the application. Add it again.',
  minecraftAccountDropped:
    'Microsoft has ended the sign-in of this account, so it was removed. Add it again.',
  noActiveMinecraftAccount: 'No Minecraft account is chosen. Choose one, or sign in to Microsoft.',
  xboxNumberMissing: 'Sign in to Microsoft with this account once, then try again.',

  launcherMissing:
    'The program that starts Minecraft is missing. Look whether an antivirus program has taken it away, and install VezorIvarive again. It belongs here: {{path}}',
  launcherAccountNotWritten:
    'Your Minecraft account could not be handed to the game: {{detail}}. Restart the application, then join again.',
  clientModWithoutVersions:
    'There is no {{project}} for Minecraft {{version}} with {{loader}}. Ask the owner of the server to replace or remove it, then join again.',
  clientModWithoutFile:
    'The version of {{project}} that this server uses is no longer offered. Ask its owner to update it, then join again.',
  clientPackWithoutIds:
    'It is not known which version of the modpack this server uses. Ask its owner to choose the modpack again, then join again.',
  clientPackWithoutFileId:
    'It is not known which version of the modpack this server uses. Ask its owner to choose the modpack again, then join again.',
  clientPackWithoutFile:
    'Modrinth no longer offers the modpack of this server. Ask its owner to choose another version, then join again.',
  clientPackFileFailed:
    'A file of the modpack could not be downloaded: {{path}}. Check your internet connection, then join again.',
  clientPackByHand:
    'The modpack was not downloaded: its page on CurseForge was closed before. Press "Try Again" to open the page again.',

  resourcePackWithoutHeader: 'This file is no .zip, whatever its name says. Choose another one.',
  resourcePackWithoutEnd: 'This .zip is damaged or incomplete. Download it again.',
  resourcePackZip64:
    'This .zip was packed in a way that Minecraft cannot read (ZIP64). Unpack it, and pack it again with your file manager.',
  resourcePackRefusedZip64:
    'This .zip was packed in a way that Minecraft cannot read (ZIP64). Unpack it, and pack it again with your file manager.',
  resourcePackRefusedDamaged:
    'This .zip is damaged, or was packed in an unusual way. Unpack it, and pack it again with your file manager.',
  resourcePackEntryInvalid:
    'Minecraft cannot read "{{entry}}" in this pack. Remove it, or use only lowercase letters, numbers, dots, hyphens and underscores in its name.',
  resourcePackRefusedEntry:
    'Minecraft cannot read some files of this pack. Remove them, or use only lowercase letters, numbers, dots, hyphens and underscores in their names: {{detail}}',
  resourcePackRefusedEntries:
    'Minecraft cannot read some files of this pack. Remove them, or use only lowercase letters, numbers, dots, hyphens and underscores in their names.',
  resourcePackMcmetaElsewhere:
    'The pack lies in a folder inside this .zip ("{{entry}}"). Unpack it, and pack only the content of that folder.',
  resourcePackMcmetaNotJson: 'The pack.mcmeta of this pack is damaged. Download the pack again.',
  resourcePackSessionInvalid: 'The service for resource packs gave an unreadable answer. Try again later.',
  resourcePackPartInvalid: 'The service for resource packs gave an unreadable answer. Try again later.',
  resourcePackAnswerInvalid: 'The service for resource packs gave an unreadable answer. Try again later.',
  resourcePackPartTooSmall: 'The file could not be read to its end. Choose it again.',
  resourcePackPartRejected: 'Upload failed: the archive was rejected as invalid.{{detail}}',
  resourcePackPartFailed: 'Upload failed (HTTP {{status}}).{{detail}}',

  hostedElsewhere:
    'Another member is the host of this world now, or another computer of yours. Wait until that is over, then try again.',
  linkRefused: 'The server could not be linked: {{detail}}',
  backupEntryNotMade: 'The world was uploaded, but could not be added to the backups: {{detail}}',

  notificationNotFound: 'This request no longer exists.',
  requestsNotChecked: 'Your earlier requests could not be read. Try again later.',
  friendRequestRefused: 'The friend request could not be sent. Try again later.',
  friendshipNotFound: 'You are not friends any more.',
  serverNotShared: 'The cloud does not know this server yet. Wait a moment, then try again.',
  inviteRefused: 'The invitation could not be sent. Try again later.',
  inviteNotFound: 'This invitation no longer exists. Ask for a new one.',
  invitedServerNotRead: 'The server of this invitation could not be read. Try again later.',
  whitelistRequestRefused: 'The request could not be sent. Try again later.',
  notificationIncomplete: 'This request is incomplete. Ask its sender to send it again.',
  whitelistServerNotHere:
    'This server is not on this computer. Accept the request on the computer where the server is.',

  tunnelServiceUnclear: 'Playit.gg gave an unexpected answer. Try again in a few minutes.',
  tunnelAgentMissing: 'This computer is not linked to Playit.gg. Link it first.',
  tunnelAccountUnread: 'Your Playit.gg account could not be read. Try again in a few minutes.',
  tunnelRoutingRefused: 'Playit.gg has not accepted these settings. Try again in a few minutes.',
  tunnelNotForRegion:
    'This tunnel no longer exists, or is not offered in this region. Choose another region.',
  tunnelRegionsUnverified:
    'It is not known yet whether your Playit.gg account includes regions. Try again in a few minutes.',
  tunnelRefusedForLimit:
    'Your Playit.gg account does not allow another tunnel of this kind. Delete one that you no longer need.',
  tunnelWithoutAddress: 'Playit.gg has not given the tunnel an address yet. Try again in a few minutes.',
  tunnelChoiceGone: 'This tunnel no longer exists. Choose another one.',
} as const satisfies { readonly [Code in FailureCode]?: string };

export const enFailures = { ...FAILURES, ...PLAYER_TEXTS };
