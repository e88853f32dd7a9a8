/**
 * Uploads and downloads of shared worlds. `world-files` decides what a transfer does with each file; the callers decide who
 * may start a transfer, and when.
 */
export { fetchCloudVersion, fetchCloudWorld } from './cloud-index';
export { type Downloaded, type DownloadOptions, downloadWorld } from './download';
export { settlePost } from './pending-post';
export { noteAndRestore } from './pending-restore';
export { sendPendingNotes, tellPlayer } from './player-messages';
export {
  broadcastCloudTransferProgress,
  broadcastMultihostSetupProgress,
  onTransferProgress,
  resolveCloudTransferServerName,
} from './progress';
export { type SharedWorld, showVersion } from './shared-world';
export type { OwnEvents } from './transfer-events';
export { type Uploaded, type UploadOptions, uploadWorld } from './upload';
export { deleteBackup, refusalIn } from './web-api';
