/**
 * The files of a shared world on this computer, and the plan for each transfer. Nothing here uses the network.
 *
 * Upload: `listForUpload`, `planUpload`, send, record the post, post it, `recordUpload`.
 * Download: `resolveInterruptedMerge`, `detectReplacedFiles`, `listWorld`, `planDownload`, ask about `unsent`, `mergeWorld`.
 */
export {
  type CloudFileRow,
  type CloudWorld,
  cloudWorldSteps,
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
export { listForUpload } from './list-for-upload';
export {
  isLevel,
  isSameFile,
  type KnownFile,
  type ListOptions,
  type LocalWorld,
  listWorld,
  mainLevelsOf,
  statLocalFile,
} from './local-world';
export { type Merged, mergeWorld } from './merge';
export { archiveKeyOf, batchTimeOf, objectKeyOf, objectNameOf } from './names';
export {
  changesOf,
  type DownloadPlanOptions,
  downloadSteps,
  type FetchedFile,
  hasChanges,
  hasWorldChanges,
  isWorldReplaced,
  planDownload,
  planUpload,
  type UploadPlan,
  uploadSteps,
} from './plan';
export {
  establishLedger,
  findWorldFolder,
  markPreparedAgain,
  missingPreparedFiles,
  noteMadeFiles,
} from './prepared';
export { noteChosenCopy, pendingPostFor, preferLocalCopy, recordUpload } from './record-upload';
export { type IsSharedFile, sharedFilesOf } from './rules';
export { eachInSteps, runInSteps } from './steps';
export { holdsTunnelKey, removeForeignTunnelKeys, withoutTunnelKey } from './tunnel-key';
export {
  type PendingPost,
  type PendingRestore,
  type WorldNote,
  type WorldNoteFile,
  WorldNotes,
} from './world-note';
