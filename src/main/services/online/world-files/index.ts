/**
 * The files of a shared world on this computer, and what a transfer does with them. Nothing here uses the network.
 *
 * Upload: `noticeMovedFiles`, `listForUpload`, `planUpload`, send, note the post, post it, `noteUpload`.
 * Download: `settleMerge`, `noticeMovedFiles`, `listWorld`, `planDownload`, ask about `unsent`, `mergeWorld`.
 */
export { parseMeaningfulLastUploadedMs, resolveMultihostSyncRelation } from '#shared/rules/last-upload';
export {
  type CloudFile,
  type CloudFileRow,
  type CloudWorld,
  hasFiles,
  MULTIHOST_NEVER_UPLOADED_SENTINEL,
  nextBatchMs,
  notedWorld,
  readCloudWorld,
} from './cloud-world';
export { contentHash } from './file-content';
export { folderHashOf } from './folder-hash';
export { noticeMovedFiles } from './known-files';
export type { Ledger } from './ledger';
export {
  isSameFile,
  type KnownFile,
  type ListOptions,
  type LocalFile,
  type LocalWorld,
  listForUpload,
  listWorld,
  lookAt,
  type Versions,
} from './local-world';
export { type Merged, mergeWorld, type WorldMerge } from './merge';
export { archiveKeyOf, batchTimeOf, objectKeyOf, objectNameOf } from './names';
export { type NotedPost, type NotedRestore, type WorldNote, type WorldNoteFile, WorldNotes } from './note';
export {
  changesOf,
  type DownloadOptions,
  type DownloadPlan,
  downloadSteps,
  type FetchedFile,
  hasChanges,
  hasPlay,
  isWorldReplaced,
  planDownload,
  planUpload,
  type UploadPlan,
  uploadSteps,
  type WorldLists,
} from './plan';
export {
  establishLedger,
  findWorldFolder,
  markRepaired,
  missingPrepared,
  type PreparedServer,
} from './prepared';
export { type IsShared, type SharedServer, sharedFilesOf } from './rules';
export { settleMerge } from './settle-merge';
export { checkTimesAreKept } from './stamp';
export { runInSteps } from './steps';
export { dropForeignKeys, holdsTunnelKey, withoutTunnelKey } from './tunnel-key';
export { chooseLocal, noteUpload, postOf } from './upload-note';
