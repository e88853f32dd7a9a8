/*
 * Joins the failure texts written here with the tables of the imported modules into one flat
 * object, and derives the types of a failure and of its code from it. Each key maps to an English
 * template, in which names in double braces, such as {{server}}, mark the places for values.
 * Because the tables are spread into one level, a key must be unique across all of them: if two
 * spread tables shared one, the text of the later would replace the earlier. The const assertion
 * keeps the literal text of each entry in its type, so the derived types follow the table when it
 * changes.
 */
import { ACCOUNT_FAILURES } from './account-failures';
import { CLOUD_TRANSFER_FAILURES } from './cloud-transfer-failures';
import { GAME_ACCOUNT_FAILURES } from './game-account-failures';
import { GAME_LAUNCH_FAILURES } from './game-launch-failures';
import { HOSTING_FAILURES } from './hosting-failures';
import { NETWORK_FAILURES } from './network-failures';
import type { Phrase } from './phrase';
import { RESOURCE_PACK_FAILURES } from './resource-pack-failures';
import { SHARED_WORLD_FAILURES } from './shared-world-failures';
import { SOCIAL_FAILURES } from './social-failures';
import { TUNNEL_FAILURES } from './tunnel-failures';
import { UPDATE_FAILURES } from './update-failures';

/**
 * All failures, as the host answers its callers: what is wrong, and what to do. The window has translations of them,
 * and English texts of its own where an answer is not written for players.
 */
export const FAILURES = {
  /** An error without an explanation. The detail is for support. */
  unexpected: '{{detail}}',
  appClosing: '{{app}} is closing',
  dataFolderNotWritable:
    'The application keeps its data in {{folder}}, and cannot write there. If its drive is read-only, make it writable. If another user, such as root, has started the application before, make yourself the owner of that folder. Then start again.',
  openAtLoginRefused:
    'The system could not be told to start {{app}} by itself, or no longer: {{detail}}. Change it in the settings of your system.',
  startCancelled: 'Start cancelled',
  serverNotFound: 'Server {{serverId}} not found',
  serverFolderMissing: 'The folder of {{server}} is missing: {{folder}}',
  serverFilesAway:
    'There are no files of {{server}} in {{folder}}. If that folder lies on an external or network drive, connect the drive. If you have deleted the files, put any file into that folder, then try again.',
  folderMissing:
    '{{folder}} is not there. If it lies on an external or network drive, connect that drive. Otherwise it was moved or deleted.',
  typedPathIncomplete: 'Enter the whole path, from the drive or the root of the disk.',
  typedPathMissing: 'There is nothing at {{path}}. Check the path, and that its drive is connected.',
  typedPathIsFolder: '{{path}} is a folder. Enter the path of a file.',
  typedPathIsFile: '{{path}} is a file. Enter the path of a folder.',
  folderNotOpened:
    'No program on this computer could open {{folder}}. Install a file manager, then try again.',
  folderNotOfServerAlone:
    '{{folder}} is not the folder of this server alone. Move everything else to another place first.',
  folderOfOtherServer: '{{folder}} belongs to another server. Choose another place.',
  serverAmongBackups:
    '{{server}} cannot lie among its own backups in {{folder}}. Move the server to a place outside of them.',
  folderTaken: 'There is something at {{folder}} already. Choose another place, or move that away.',
  folderOfOtherUser:
    '{{folder}} belongs to another user of this computer, so its files cannot be replaced. Nothing was changed. Make yourself the owner of that folder, then try again.',
  fileInUse: '{{path}} is open in another program. Close that program, then try again.',
  fileForbidden: 'You may not open or change {{path}}. Check its owner and its permissions, then try again.',
  outerWorldAway:
    'The world of {{server}} lies in {{folder}} and is not there now. Connect its drive, or change level-name in the settings of the server.',
  worldOfOtherServer:
    'The world of {{server}} lies in {{folder}}, and the server would lose it. Move that world into the folder of {{server}} and change its level-name first.',
  folderIntoItself: 'A folder cannot be moved into itself. Choose another place.',
  serverWithoutFolder: 'Server path not found for serverId: {{serverId}}',
  serverKeepsRunning:
    '{{server}} is still running and cannot be stopped. End its Java in the task manager of this computer, then try again.',
  serverHalfRemoved:
    'The files of {{server}} were deleted, but the disk is still full, so the server stays on the list. Free some space, then remove it again.',
  serverNameMissing: 'Server name cannot be empty',
  serverNameTaken: 'A server with this name already exists.',
  serverListUnreadable:
    'The server list cannot be read: {{detail}}. Close other programs that have it open, and try again.',
  listBackupNotThere: 'Backup file not found',
  listBackupInvalid: 'Backup file contains invalid data',
  listBackupEmpty: 'Backup file is empty',
  listBackupWithoutFolders: 'No servers found with valid paths',
  listBackupsMissing: 'No valid backup files found',
  listBackupNotRead: 'Preview failed: {{detail}}',
  listNotRecovered: 'Recovery failed: {{detail}}',
  serverFoldersLeft:
    'The server is off the list, but these folders could not be deleted: {{folders}}. Connect their drive or close what uses them, then delete them yourself.',
  serverFolderHeld: '{{server}} is being moved, copied or removed',
  serverGetsContent: 'Mods or plugins are being installed in {{server}}. Wait until that is finished.',
  serverBeingRestored: '{{server}} is being restored from a backup. Wait until that is finished.',
  worldPlayedElsewhere:
    'A game that cannot be stopped from here has the world {{world}} open. Stop it where it was started, or end its Java in the task manager of this computer, then try again.',
  serverMustStop: '{{server}} is running. Stop it first.',
  newServerWithoutFolder: 'The new server needs a folder. Choose a place for it.',
  newServerInPlaceOfAll:
    '{{folder}} is the place for all servers. Choose a folder of its own for the new one.',
  newServerInOtherServer: '{{folder}} belongs to another server. Choose another folder for the new one.',
  newServerFolderNotEmpty:
    '{{folder}} exists already and is not empty. Choose another name or place for the server.',
  newServerFolderReplaced:
    'Something else lies at {{folder}} now, perhaps because a drive was connected meanwhile. Create the server again, in another folder.',
  newServerPlaceAway:
    'The servers in {{folder}} are missing. If they lie on an external or network drive, connect that drive. If you have deleted them, remove them from the list first.',
  folderSilent:
    '{{folder}} does not answer. If it lies on a network or external drive, connect that drive, or choose another place.',
  folderInCloud:
    '{{folder}} is synchronised with the cloud, which can damage the files of a server. Choose a folder outside it.',
  folderWithSpaces:
    'A folder in the path {{folder}} has a space in its name, which breaks scripts and mods. Choose a path without spaces.',
  folderNotForJava:
    'A folder in the path {{folder}} has an emoji or a rare letter in its name, which Java cannot open. Choose another path.',
  folderNotForPaper:
    'Paper does not run in {{folder}}, because this path contains "!" or "+". Choose another folder.',
  folderOfOthers:
    '{{folder}} belongs to the system, to your documents or to the application. Choose a folder outside them.',
  folderNotWritable: 'You may not write to {{folder}}. Choose a folder of your own.',
  folderWithoutRoom:
    'The drive of {{folder}} has only {{free}} MB left, and a server needs {{needed}} MB or more. Make room, or choose another drive.',
  newServerTakesNoMods:
    'Servers of the type {{type}} take no mods. Leave the mods out, or choose another type of server.',
  newServerTakesNoPlugins:
    'Servers of the type {{type}} take no plugins. Leave the plugins out, or choose a Paper server.',
  iconNotSaved: '{{server}} has no icon, because it could not be saved. Choose one on its card.',
  newServerWithoutPack: 'No modpack was chosen for the new server. Choose one, or another type of server.',
  leftoverGame:
    '{{server}} still runs from before and does not end. End its Java in the task manager of this computer, then start it again.',
  javaNotFound: "Java executable not found at {{path}}. Please update your server's Java path.",
  agreementRefused: 'Server startup cancelled at Java security advisory',
  agreementNeeded:
    'The protection of the Java of {{server}} cannot be verified, and it does not start by itself without your agreement. Start or restart it yourself.',
  scriptAgreementNeeded:
    '{{server}} starts with a script of its own, and does not start by itself before you have agreed to that. Start or restart it yourself once.',
  serverNotUpdated:
    'Whether there are updates for {{server}} could not be found out. It runs on what it has, and looks again at its next start.',
  settingsNotInLine:
    'The changed settings of {{server}} could not be written to its server.properties. Close other programs that have the file open, and start the server again.',
  geyserNotSetUp:
    'Geyser could not be set up on {{server}}, so Bedrock players may not be able to join. Close other programs that have its files open, and start the server again.',
  contentNotInLine:
    'The mods or plugins of {{server}} could not be compared with its list. Look at them there before others join.',
  pluginsMissing:
    '{{server}} runs without plugins that could not be downloaded: {{plugins}}. Check your internet connection and start it again, or remove them from its plugins.',
  startScriptFailed: 'The start script of {{server}} ended before it started the game. Its console says why.',
  serverEndedEarly: '{{server}}: Server process exited before startup completed. Its console says why.',
  serverCrashed: '{{server}} has crashed (exit code {{exitCode}}). Its console says why.',
  serverKilled:
    '{{server}} was ended by this computer or by another program. Often the memory is full: give the server less, or close other programs.',
  controlServiceEnded: 'The service that runs this server on your computer ended unexpectedly. Try again.',
  controlServiceLost: '{{server}}: Lost connection to mc_server. Start it again.',
  serverNotActive: 'No active server for {{serverId}}',
  stopFailed: 'Shutdown failed: {{detail}}',
  portOfOtherProgram:
    'Another program on this computer has taken port {{port}} of {{server}}, perhaps another Minecraft server. Close it, or start {{server}} again: it then gets another port.',
  portImpossible:
    'The server.properties of {{server}} names port {{port}}, and the highest one is 65535. Change it there, then start the server again.',
  portMoved:
    'Port {{taken}} is already in use, so {{server}} now runs on port {{port}}. Tell those who join by its address.',
  bedrockPortMoved:
    'Port {{taken}} is already in use, so Bedrock players now join {{server}} on port {{port}}. Tell them.',
  voiceChatPortMoved:
    'Port {{taken}} is already in use, so the voice chat of {{server}} now runs on port {{port}}. If you have opened the port in your router, open the new one there.',
  voiceChatWithoutTunnel:
    'The voice chat of {{server}} has no tunnel: your account has all {{allowed}} that it may have. Players in your network can talk. Delete a tunnel to give it one.',
  noCompatibleBuild: 'No compatible {{name}} build found for {{version}} ({{loader}})',
  contentModMissing:
    'There is no Quorl Content for Minecraft {{version}} ({{loader}}) yet. The server looks for it again at its next start; if you do not need it, switch it off in the settings of the server.',
  voiceChatWithoutAddress: 'Missing voice_host (tunnel address not ready yet)',
  serviceSilent: '{{service}} does not answer. Check your internet connection, or try again later.',
  serviceUnreachable: 'The service cannot be reached. Check your internet connection, or try again later.',
  serviceRefuses: '{{service}} cannot help at the moment (error {{status}}). Try again in a few minutes.',
  downloadIsOther:
    '{{service}} was asked for {{file}}, and something else came. Some networks do that until you sign in: open any page in your browser, then try again.',
  driveFull: 'The drive of {{folder}} is full. Free some space there, then try again.',
  diskFull: 'The disk is full. Free some space, then try again.',
  driveReadOnly:
    'Nothing can be written to the drive of {{path}}. Choose another place, or make the drive writable.',
  javaNotDownloaded:
    '{{server}} needs Java {{java}}, which could not be downloaded. Check your internet connection, then start it again.',
  javaDoesNotFit:
    '{{server}} does not run on Java {{java}}: Minecraft {{version}} needs Java {{needed}}. Choose that in its settings, under "Startup & JVM".',
  newServerNeedsJava: 'The new server needs Java {{java}}. "Try Again" uses it.',
  javaCannotRun:
    'The Java at {{path}} does not run on this computer. Choose another Java for the server, or install this one again.',
  rosettaMissing:
    'Java {{java}} runs on this Mac only with Rosetta, an addition by Apple. Open Terminal, enter "softwareupdate --install-rosetta", then try again.',
  javaPickUnreadable: 'Selected path is not accessible',
  javaPickWithoutJava: 'No {{name}} found in selected folder',
  javaPickInvalid: 'Invalid Java executable',
  javaPickNotAccepted:
    'Java version {{version}} is not compatible. Java {{accepted}}, or {{newest}} is required.',
  javaPickNotRun: 'Failed to validate Java executable',
  logProtectionMissing:
    'Players can attack old versions of Minecraft through the chat, and the protection against that could not be downloaded. Check your internet connection, then try again.',
  gameUnprotected:
    '{{server}} was stopped before players could join: it runs Minecraft {{version}}, which they can attack through the chat, and the protection was chosen for another version. Start it again. If it is stopped again, choose Minecraft {{version}} for it.',
  scriptUnprotected:
    'Players can attack this version of Minecraft through the chat, and {{file}}, which starts the server, passes on no protection. Open {{file}}, add {{option}} after the "java" that starts the game, then try again.',
  serverNotDownloaded:
    'The server program of {{server}} is missing and could not be downloaded. Check your internet connection, then start it again.',
  serverProgramMissing: 'No valid startup method found in {{folder}}',
  contentModNeeded:
    'The world of {{server}} was played with Quorl Content, which is missing and could not be downloaded. Without it, its blocks and items would be lost. Check your internet connection, or choose the Minecraft version that you last played, and start the server again. If you do not need them any more, switch "VezorIvarive content" off in its settings.',
  requiredModsMissing:
    '{{server}} needs mods that are missing and could not be downloaded: {{mods}}. Without them its world would lose their blocks and items. Check your internet connection and start it again, or add them anew in its mods.',
  requiredModsUnknown:
    'Whether {{server}} has all of its mods could not be found out. Without them its world would lose their blocks and items. Start it again.',
  contentNotDownloaded:
    'This could not be downloaded: {{names}}. Check your internet connection and try again, or choose other versions of it.',
  bedrockNotOnThisSystem:
    'The game vendor makes Bedrock servers for Windows and Linux only. Choose a Paper server with Geyser: Bedrock players can join that one too.',
  geyserUnavailable:
    'Bedrock players need {{project}}, and its makers could not be asked for it. Check your internet connection, or try again later.',
  geyserFitsNoPaper:
    'Geyser does not support the newest Paper versions yet. Choose "Custom Server Setup" and an older version.',
  geyserNotForType: 'Unsupported server type for Geyser config patch: {{type}}',
  geyserMissing:
    '{{server}} has no Geyser yet, so there is nothing to correct. Add Geyser in its mods or plugins.',
  geyserTunnelUnknown:
    "The tunnel through which Bedrock players join {{server}} could not be read, so Geyser's settings are not complete yet. Check your internet connection and your tunnel account, then try again.",
  geyserConfigUnreadable:
    "Geyser's settings in {{file}} cannot be read: look at line {{line}}. Correct the file, or delete it to get a new one.",
  geyserNeedsNewerGame:
    'Bedrock players cannot join a server for Minecraft {{version}}: Geyser needs {{oldest}} or newer. Choose a newer version, or leave Geyser out.',
  packDamaged:
    'The modpack file appears to be corrupted. This usually means the download is still in progress or was interrupted.',
  packOfOtherKind: 'Unsupported file type. Please upload a .zip or .mrpack file.',
  packOfOtherArchive:
    'This is a {{kind}} archive with another ending. Unpack it, and pack its contents as a .zip file.',
  packNotAZip: 'File must be a .zip archive.',
  packWithoutIndex: 'Not a valid .mrpack file: missing modrinth.index.json',
  packWithoutServer:
    'This .zip does not look like a server pack: add a `mods` folder at the pack root, or `overrides/mods`, or a root-level `manifest.json`, or a root-level .bat / .sh / .exe installer.',
  packWithoutMods:
    'This modpack only contains a program for another system that would fetch its mods. Choose the server files for this system, or another modpack.',
  packFilesUnknown:
    'CurseForge does not offer {{missing}} of the {{count}} files of this modpack, and without them it would not work. Choose another version of the modpack, or try again later.',
  packNotThere: 'The file of the modpack is no longer there: {{path}}. Choose it again.',
  ownJarNotThere:
    'The file {{file}}, which you chose for the new server, cannot be read. Choose it again, or leave it out.',
  worldNotThere: 'The world is no longer there: {{path}}. Connect its drive, or choose the world again.',
  notAWorld: 'Selected path is not a valid world directory or server directory',
  worldNotInServerFolder: 'Selected server directory does not contain a valid world folder',
  worldIncomplete: 'Selected world directory is missing required elements: {{missing}}',
  bedrockWorldIncomplete:
    'Selected folder does not appear to be a valid Minecraft Bedrock world. Missing: {{missing}}.',
  worldOfBedrock:
    '{{world}} is a world of the Bedrock Edition, and this server is for the Java Edition. Choose a world of the Java Edition, or create a Bedrock server for this one.',
  worldOfJava:
    '{{world}} is a world of the Java Edition, and this server is for the Bedrock Edition. Choose a world of the Bedrock Edition, or create a Java server for this one.',
  worldInUse: 'The game has {{world}} open. Close the world there, then choose it again.',
  worldPartElsewhere:
    '{{part}} of the world {{world}} is only a link to another place. Copy the whole world into one folder, and choose that.',
  worldDamaged:
    'The level.dat of {{world}} is damaged. Open the world in the game, which can repair it, or choose a backup of it.',
  worldNotReadable:
    'You may not read {{path}}. Copy the world into a folder of your own, and choose it there.',
  worldFolderSilent:
    '{{path}} does not answer. If it lies on a network or external drive, connect that drive, or choose another world.',
  propertiesBusy:
    'Another program keeps changing the server.properties in {{folder}}. Close it there, then try again.',
  propertiesOutOfReach:
    'The server.properties in {{folder}} cannot be used: {{detail}}. Close other programs that have it open, and make sure that you may change it.',
  propertiesChanged:
    'The server.properties in {{folder}} was changed by another program just now. Try again.',
  worldSettingsNotTaken:
    'Changed settings of {{server}}, such as the difficulty, could not be taken over into the world {{world}}, which was left as it is: {{detail}}. If the world does not load, restore a backup.',
  archiveNotThere: 'Archive file does not exist or is not accessible',
  archiveNotAFile: 'Selected .mcworld path is not a file',
  archiveWithoutWorld:
    '{{archive}} is damaged or holds no world of the Bedrock Edition. Export the world from the game once more.',
  archiveLeadsOut:
    '{{archive}} would write files outside of its world, which no export of the game does. Get the world from somebody you trust.',
  backupRunning: 'Backup already running for server {{serverId}}',
  serverBeingBackedUp: '{{server}} is being backed up. Wait until that is finished.',
  autoBackupFailed:
    'The automatic backup of {{server}} failed: {{detail}}. Check that no other program has its files open, and that there is room for backups.',
  backupFailed: 'Backup failed: {{detail}} (ID: {{id}})',
  worldSavedMeanwhile:
    'The game saved its world while the backup was made, which may mix two states of it. Make another one while the server is stopped, or switch off the tasks and plugins that save the world.',
  filesNotInBackup:
    'The backup was made without {{files}}, which a running program has locked. A restore leaves that as it is. To include it, stop the server before the backup.',
  worldNotInBackup:
    'The backup was made without the world: it lies outside the folder of the server, in {{folder}}. Copy it yourself, or move it into the folder of the server and change level-name.',
  worldDriveAway:
    'The backup was made without the world, because there are no files in {{folder}}. If that folder lies on an external or network drive, connect the drive, then make another backup.',
  linkedFolderAway:
    'Nothing can be restored, because a part of the server lies in {{folder}}, and there are no files. If that folder lies on an external or network drive, connect the drive. If you have deleted the files, put any file into that folder, then try again.',
  backupFolderShared:
    'Old automatic backups in {{folder}} are no longer deleted, because {{server}} has its backups there too. Choose another place for the backups of one of the servers.',
  restoreCancelled: 'The server is as it was.',
  restoreFailed: 'Backup restoration failed: {{detail}} (ID: {{id}})',
  restoreInterrupted:
    'The application ended while {{server}} was being restored. The server is as it was before. Restore {{file}} again.',
  restoredServerIsOff:
    '{{server}} has been restored from {{file}}. The application ended before the server could start again.',
  backupDamaged:
    '{{file}} is damaged or incomplete and cannot be restored. The server is as it was. Choose another backup.',
  backupsLeftBehind:
    'The backups in {{folder}} could not be moved, because that folder is not there at the moment. To bring them together with the new ones, connect its drive and choose the old location again.',
  backupNotDeleted: 'Failed to delete backup: {{detail}}',
  backupsNotListed: 'Failed to list backups: {{detail}}',
  backupNotThere: 'Backup file not found: {{path}}',
  backupsFolderNotWritable: 'Backups cannot be written to {{folder}}. Choose another folder.',
  backupsInsideServer:
    'Backups cannot lie in the folder of {{server}}, because a restore replaces what is in there. Choose a place outside of {{folder}}.',
  noBackupOfServer:
    '{{file}} is no backup of this server: it holds neither a server nor the world of this one ({{world}}). The server is as it was.',
  restoredWorldIsNewer:
    'The restored world was last played with Minecraft {{playedWith}}, and {{server}} has {{version}}. An older game can destroy it. Give the server {{playedWith}} or newer first, or restore a backup of the whole server.',
  backupOfOthers: '{{path}} does not lie among the backups of {{server}}. Move it there first.',
  playerNameInvalid: '"{{player}}" cannot be the name of a player. Check how it is written.',
  playerNotFound: 'Player "{{player}}" was not found. Please check the username and try again.',
  playerNeverJoined:
    'Player "{{player}}" must have joined the server at least once before they can be added.',
  playersOfNewCopy:
    '{{server}} was never started on this computer, so the other members would not get this change. Start it here first, or make the change on a computer where it was started.',
  playerStillPlays:
    '{{player}} is still in the game, which would save the deleted data again. Stop the server, then try again.',
  playerFileNotDeleted:
    '{{path}} could not be deleted, so the player keeps it. Make sure that you may change that file and that no other program uses it, then try again.',
  playerFilesOutside:
    'The player is off all lists, but keeps the inventory: the world lies in {{folder}}, outside the folder of the server, where another server may use it. Delete the files of the player there yourself.',
  reasonWithLineBreak: 'Write the reason in one line.',
  serverMustRun: '{{server}} is not running. Start it first.',
  gameRefused: '{{server}} refused this: {{answer}}',
  gameInBackground:
    'The start script runs this server in the background, where it takes no commands. Remove "nohup" and "&" from the line that starts Java, then restart the server.',
  taskNotFound: 'Task {{taskId}} not found',
  curseForgeNotSetUp: 'This application has no access to CurseForge. Choose from Modrinth instead.',
  curseForgeOtherFile:
    '{{file}} is not what CurseForge announces for {{name}}. Download it there once more, or cancel and choose another version.',
  curseForgeDownloadBroken:
    'The download of {{name}} ended before the file was complete. Try it again, and leave the CurseForge page open until it closes by itself.',
  curseForgeNotFetched:
    'CurseForge download was not completed for {{name}}. Try it again and download the file on the page that opens, or choose something else.',
  curseForgePackFileNotFetched:
    'CurseForge download was not completed for {{name}} (fileId={{fileId}}). Use the browser window to download the file, then retry setup.',
  curseForgeExtraWithoutSource:
    'CurseForge "{{name}}" has no working download URL from the API for file {{fileId}}. Try another file or install from the CurseForge page in the app.',
  curseForgeModWithoutSource:
    'CurseForge mod "{{name}}" has no working download URL from the API for file {{fileId}}. Try another version or install from the CurseForge page in the app.',
  curseForgePluginWithoutSource:
    'CurseForge plugin "{{name}}" has no working download URL from the API for file {{fileId}}. Try another version or install from the CurseForge page in the app.',
  curseForgePackWithoutSource: 'CurseForge server pack download failed for {{name}}',
  notAJar: 'Only .jar files are supported (found: {{file}})',
  jarNotReadable:
    '{{file}} is damaged or is no mod or plugin, whatever its name says. Download it again, and add that file.',
  jarNotThere:
    '{{file}} is not in the folder of the server. What comes from a catalogue is fetched again at the next start; add anything else anew.',
  sameContentThere:
    '{{name}} is there already, as your own file {{file}}, and a server does not take it twice. Remove {{file}} first.',
  fileNameTaken:
    '{{name}} comes as a file named {{file}}, as {{other}} does that is there already, and a folder holds only one of that name. Remove {{other}} first, or download {{name}} yourself, rename the file and add it.',
  sameJarThere:
    '{{file}} holds {{name}}, which is there already as {{other}}, and a server does not take it twice. Remove {{other}} or switch it off first.',
  sameJarTwice:
    '{{file}} and {{other}} both hold {{name}}, and a server does not take it twice. Choose only one of them.',
  fabricApiNeeded: 'Fabric API cannot be disabled on Fabric servers',
  jarNotDeleted:
    '{{file}} could not be deleted, perhaps because {{server}} uses it. Stop the server and remove it again.',
  jarNotSwitched:
    'Another member has switched {{file}} on or off, and it cannot be moved within {{folder}}. Close other programs that use it, and make sure that you may change that folder. Then try again.',
  logsEmpty: 'All log contents are empty',
  logTooLarge: "Log '{{log}}' size ({{size}} MB) exceeds the 25 MB limit",
  logReportRefused: 'Failed to initialize log report',
  logSharingLimited: 'Rate limit reached. Please wait a few minutes before sharing again.',
  logRefusedForSize: 'Log file exceeds maximum allowed size of 25 MB.',
  logNotShared: 'Upload failed: {{detail}}',
  logServiceNotSetUp: 'This application has no service that shows shared logs.',
  ...ACCOUNT_FAILURES,
  ...CLOUD_TRANSFER_FAILURES,
  ...GAME_ACCOUNT_FAILURES,
  ...GAME_LAUNCH_FAILURES,
  ...NETWORK_FAILURES,
  ...RESOURCE_PACK_FAILURES,
  ...SHARED_WORLD_FAILURES,
  ...HOSTING_FAILURES,
  ...SOCIAL_FAILURES,
  ...TUNNEL_FAILURES,
  ...UPDATE_FAILURES,
} as const;

/**
 * Built from the type of the merged table, so entries from the spread tables, such as cloudEmpty,
 * take part just as those written above do. Phrase receives the exact wording along with the keys:
 * for serverNotFound it sees 'Server {{serverId}} not found' and not just string. That depends on
 * the const assertion here and, for the cloud transfer texts, on the one in their own file;
 * without it the texts would widen to string and the placeholder names would be lost to the type
 * system. Renaming a key or a placeholder therefore changes the type that is handed to Phrase.
 */
export type Failure = Phrase<typeof FAILURES>;
/**
 * Read from the code property of Failure instead of being listed by hand, so the two types cannot
 * drift apart. It exists only at compile time: a string that arrives while the program runs has to
 * be compared with the keys of the table before it can be treated as a code.
 */
export type FailureCode = Failure['code'];
