/** Failures of sending and fetching the world of a group. Part of the table of all failures. */
export const SHARED_WORLD_FAILURES = {
  /** Refusals of the backend, recognised by their text. */
  worldNotUploaded: 'Nothing of this server has been uploaded yet',
  worldBackupGone: 'This backup does not exist any more',
  worldNotYours: 'You are not a member of this server',
  tooManyWorldBackups: 'You have made too many backups of this world. Delete some first',
  uploadFromFuture: 'The clock of this computer is wrong',
  sharedWorldMovedOn:
    'Somebody has uploaded another version of this world since this computer got its own. Download that one first; nothing was sent.',
  uploadCancelled: 'The upload was cancelled.',
  sharedFolderEmpty:
    'There is nothing to share in {{folder}}, and so the world in the cloud stays as it is. If the folder lies on an external or network drive, connect that drive.',
  sharedWorldGone:
    'There is no world in {{folder}} any more, and so the one in the cloud stays. Put it back, or download the one in the cloud.',
  sharedWorldReplaced:
    'Next to nothing is left in {{folder}} of the world that your group plays, and so the one in the cloud stays. If the world lies on an external or network drive, connect that drive. If you have replaced it on purpose, start the server: you are asked which of the two to play on.',
  sharedCopyOld:
    '{{folder}} holds an older copy of the world that your group plays, and so the one in the cloud stays. Start the server: you are asked which of the two to play on.',
  sharedWorldOutOfSight:
    'The world "{{world}}" cannot be shared: its folder is a link, or has a name that is kept for other things. Move it into the folder of the server, under another name.',
  sharedWorldRenamed:
    'Another member has renamed the world to "{{world}}", but has not uploaded it yet, and the game would create an empty one. Ask that member to start the server or to press Upload, then try again. Or enter the name of the world that you have as "level-name" in the settings.',
  sharedWorldLinked:
    '{{path}} is a link, and what it leads to cannot be shared. Put the real files in the place of the link, then try again.',
  sharedFileUnreadable:
    '{{path}} cannot be read, and nothing was changed: {{detail}}. Close what uses it, then try again.',
  sharedFileBusy:
    '{{path}} cannot be replaced, and so the folder stays as it was: {{detail}}. Close what uses it, then try again.',
  sharedPathBlocked:
    'A file of the shared world belongs at {{path}}, where something else is. Move that away, then try again; nothing was changed.',
  sharedFileNotFetched: 'The download is incomplete: {{path}} is missing. Nothing was changed; try again.',
  sharedFolderChanged:
    '{{path}} was changed while the newer world was being downloaded. Nothing was replaced; try again.',
  sharedDownloadCutShort:
    'A download into {{folder}} was cut short and could not be taken back yet. Close what uses the folder, then start the application again.',
  driveRoundsTimes:
    'The drive of {{folder}} keeps no exact times of files, and every file would look changed there. Move the server to another drive to share it.',
  /** Notes about successful transfers. */
  unsentPlayKept:
    'Files on this computer that were never uploaded have made room for the version in the cloud. They are kept in {{folder}}',
  sharedFilesNotStored:
    'This computer cannot store some files of the shared world under their names. They stay in the cloud: {{files}}',
  sharedFilesNotSent:
    'Some files are not shared, because they are links or other computers cannot store them under their names. Replace the links with the real files, or rename the files: {{files}}',
} as const;
