import type { CloudWorld } from './cloud-world';
import { stampUnchanged } from './file-times';
import { versionsAfter } from './folder-hash';
import { chooseStorable, type UploadPlan } from './plan';
import type { IsShared } from './rules';
import type { PendingPost, WorldNoteFile } from './world-note';

/** The record of a batch before its post, so that a lost response can be resolved later. */
export const pendingPostFor = (plan: UploadPlan, ms: number, body: PendingPost['body']): PendingPost => ({
  ms,
  body,
  sent: Object.fromEntries(plan.send),
  files: versionsAfter(plan, ms),
});

/** After a successful post, records the local copy as the new version. Files that changed meanwhile stay changed. */
export async function recordUpload(folder: string, note: WorldNoteFile): Promise<void> {
  const { post } = await note.read();
  if (!post) return;
  const { ms, files, sent } = post;
  const stamped = await stampUnchanged(folder, Object.entries(sent), ms);
  await note.update((stored) => {
    const kept = Object.entries(stored.known ?? {}).filter(([path, file]) => file.ms === files[path]);
    // For files that changed meanwhile, the uploaded state is kept.
    const known = { ...Object.fromEntries(kept), ...sent, ...stamped };
    return { ...stored, version: ms, files, known, isChosen: undefined, isFirst: undefined, post: undefined };
  });
}

/**
 * For a user who replaces the cloud's copy with the local one. The local copy then counts as based on the cloud's version,
 * so that the next upload sends and deletes all differences.
 */
export async function preferLocalCopy(
  note: WorldNoteFile,
  cloud: CloudWorld,
  isShared: IsShared,
): Promise<void> {
  const { wanted } = chooseStorable(cloud, isShared); // files that this system cannot store were not deleted here
  const files = Object.fromEntries([...wanted].map(([path, { ms }]) => [path, ms]));
  await note.update((stored) => ({ ...stored, version: cloud.version, files, isChosen: true }));
}
