/**
 * Uploads and downloads of shared worlds. `world-files` decides what a transfer does with each file; the callers decide who
 * may start a transfer, and when.
 */
export { fetchCloudVersion, fetchCloudWorld } from './cloud-index';
export { downloadWorld } from './download';
export { resolvePendingPost } from './pending-post';
export { recordAndRestore } from './pending-restore';
export { notifyPlayer, sendPendingMessages } from './player-messages';
export {
  broadcastCloudTransferProgress,
  broadcastMultihostSetupProgress,
  onTransferProgress,
  resolveCloudTransferServerName,
} from './progress';
export type { SharedWorld } from './shared-world';
export { type Uploaded, type UploadOptions, uploadWorld } from './upload';
export { deleteBackup, httpErrorIn } from './web-api';
