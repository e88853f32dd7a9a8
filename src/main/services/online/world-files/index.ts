/**
 * The files of a shared world on this computer, and the plan for each transfer. Nothing here uses the network.
 *
 * Upload: `noticeMovedFiles`, `listForUpload`, `planUpload`, send, record the post, post it, `noteUpload`.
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
export { createContentHash } from './file-content';
export { checkTimesAreKept } from './file-times';
export { folderHashOf } from './folder-hash';
export { settleMerge } from './interrupted-merge';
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
export { chooseLocal, pendingPostFor, recordUpload } from './record-upload';
export { type IsShared, type SharedServer, sharedFilesOf } from './rules';
export { runInSteps } from './steps';
export { dropForeignKeys, holdsTunnelKey, withoutTunnelKey } from './tunnel-key';
export {
  type PendingPost,
  type PendingRestore,
  type WorldNote,
  type WorldNoteFile,
  WorldNotes,
} from './world-note';
