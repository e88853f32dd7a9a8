/** Failures of offering or removing a resource pack. Part of the table of all failures. */
export const RESOURCE_PACK_FAILURES = {
  resourcePackNotChosen: 'No file was selected.',
  resourcePackNotAZip: 'Only .zip files can be uploaded.',
  resourcePackNotReadable: 'The selected file could not be read.',
  resourcePackNotAFile: 'The selected path is not a file.',
  resourcePackEmpty: 'The file is empty.',
  resourcePackTooLarge: 'Resource packs must be 250 MiB or smaller.',
  resourcePackWithoutHeader: 'This file is not a valid zip archive (missing ZIP header).',
  resourcePackWithoutEnd: 'End of central directory not found — the zip may be corrupted or incomplete.',
  resourcePackZip64:
    'This archive uses ZIP64 extensions. Re-zip it as a standard ZIP32 archive — only ZIP32 packs are supported.',
  resourcePackWithoutFiles: 'The archive is empty.',
  resourcePackEntryInvalid:
    'Invalid entry path "{{entry}}" — remove ".." segments, backslashes, __MACOSX files, and uppercase or invalid characters under assets/.',
  resourcePackMcmetaElsewhere: 'pack.mcmeta was found at "{{entry}}" — it must be at the root of the zip.',
  resourcePackMcmetaMissing:
    'This does not look like a Minecraft resource pack: pack.mcmeta is missing from the archive root.',
  resourcePackMcmetaTooLarge: 'pack.mcmeta exceeds the 1 MB limit.',
  resourcePackMcmetaNotJson: 'pack.mcmeta is not valid JSON.',
  resourcePackMcmetaWithoutFormat:
    'pack.mcmeta is missing pack.pack_format — this does not look like a Minecraft Java resource pack.',
  resourcePackUnreadable: 'Could not read the archive: {{detail}}',
  resourcePackWithoutServer: 'No server selected.',
  resourcePackUploadRunning: 'A resource pack upload is already in progress for this server.',
  resourcePackServerNotFound: 'Server not found.',
  resourcePackNotForBedrock: 'Resource packs are only supported on Minecraft Java servers.',
  resourcePackFolderNotFound: 'The server folder could not be found.',
  resourcePackNoneThere: 'This server has no resource pack configured.',
  resourcePackServiceNotSetUp: 'This application has no service that hosts resource packs.',
  resourcePackSessionInvalid: 'The pack service returned an invalid upload session.',
  resourcePackPartInvalid: 'The pack service returned an invalid chunk response.',
  resourcePackAnswerInvalid: 'The pack service returned an invalid response.',
  resourcePackPartTooSmall: 'Failed to split the file into valid upload chunks.',
  resourcePackWithoutData: 'No data could be read from the file.',
  resourcePackStorageFull: 'Storage capacity reached on the pack service.',
  resourcePackStorageFullFor:
    'Storage capacity reached on the pack service — please retry in ~{{minutes}} minutes.',
  resourcePackRateLimited: 'Upload rate limit reached — please wait {{seconds}} seconds and try again.',
  resourcePackForbidden:
    'This file cannot be uploaded: its content is copyright-restricted on the pack service.',
  resourcePackBlocked: 'This file cannot be uploaded: it is blocked by the pack service.',
  resourcePackRefusedZip64:
    'ZIP64 archives are not supported. Re-zip the pack as a standard ZIP32 archive (supports up to 4 GiB) and try again.',
  resourcePackRefusedWithoutMcmeta:
    'pack.mcmeta was not found at the root of the archive. Make sure pack.mcmeta is in the top level of the zip.',
  resourcePackRefusedDamaged:
    'The archive is corrupted or is not a standard zip file. Re-zip it with standard deflate compression and try again.',
  resourcePackRefusedMcmeta: 'pack.mcmeta exceeds the 1 MB limit. Fix the pack and try again.',
  resourcePackRefusedEntry:
    'The archive contains invalid file paths (path traversal, backslashes, __MACOSX or invalid characters under assets/): {{detail}}',
  resourcePackRefusedEntries:
    'The archive contains invalid file paths (path traversal, backslashes, __MACOSX or invalid characters under assets/). Clean the zip and try again.',
  resourcePackRefusedSize: 'The file is too large to upload (max 250 MiB).',
  resourcePackUploadRejected: 'Upload failed: the archive was rejected as invalid.{{detail}}',
  resourcePackPartRejected: 'Chunk upload failed: the archive was rejected as invalid.{{detail}}',
  resourcePackDeleteRejected: 'Delete failed: the archive was rejected as invalid.{{detail}}',
  resourcePackUploadFailed: 'Upload failed (HTTP {{status}}).{{detail}}',
  resourcePackPartFailed: 'Chunk upload failed (HTTP {{status}}).{{detail}}',
  resourcePackDeleteFailed: 'Delete failed (HTTP {{status}}).{{detail}}',

  /** Messages about a pack that was offered to players earlier. */
  resourcePackTakenAway: '{{pack}} was removed from this server.',
  resourcePackForbiddenSince:
    '"{{pack}}" was removed by an administrator for copyright or compliance reasons and has been cleared from this server. Please upload a different pack.',
  resourcePackExpired:
    '"{{pack}}" expired and no local copy exists, so it was cleared. Please upload the pack again.',
  resourcePackRenewed:
    'Your resource pack expired and was re-uploaded automatically. Restart the server if it is running so players receive the new pack URL.',
  resourcePackNotRenewed: 'Automatic resource pack re-upload failed: {{detail}}',
} as const;
