/**
 * The files of a shared world on this computer, and the plan for each transfer. Nothing here uses the network.
 *
 * Upload: `detectReplacedFiles`, `listForUpload`, `planUpload`, send, record the post, post it, `recordUpload`.
 * Download: `resolveInterruptedMerge`, `detectReplacedFiles`, `listWorld`, `planDownload`, ask about `unsent`, `mergeWorld`.
 */
export { parseMeaningfulLastUploadedMs, resolveMultihostSyncRelation } from '#shared/rules/last-upload';
export {
  type CloudFile,
  type CloudFileRow,
  type CloudWorld,
  hasFiles,
  lastSyncedWorld,
  MULTIHOST_NEVER_UPLOADED_SENTINEL,
  nextBatchMs,
  readCloudWorld,
} from './cloud-world';
export { createContentHash } from './file-content';
export { checkTimesAreKept } from './file-times';
export { folderHashOf } from './folder-hash';
export { resolveInterruptedMerge } from './interrupted-merge';
export { detectReplacedFiles } from './known-files';
export type { Ledger } from './ledger';
export {
  isSameFile,
  type KnownFile,
  type ListOptions,
  type LocalFile,
  type LocalWorld,
  listForUpload,
  listWorld,
  statLocalFile,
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
  hasWorldChanges,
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
  markPreparedAgain,
  missingPreparedFiles,
  type PreparedServer,
} from './prepared';
export { pendingPostFor, preferLocalCopy, recordUpload } from './record-upload';
export { type IsShared, type SharedServer, sharedFilesOf } from './rules';
export { runInSteps } from './steps';
export { holdsTunnelKey, removeForeignTunnelKeys, withoutTunnelKey } from './tunnel-key';
export {
  type PendingPost,
  type PendingRestore,
  type WorldNote,
  type WorldNoteFile,
  WorldNotes,
} from './world-note';
