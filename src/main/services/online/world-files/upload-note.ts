import type { CloudWorld } from './cloud-world';
import { versionsAfter } from './folder-hash';
import type { NotedPost, WorldNoteFile } from './note';
import { chooseStorable, type UploadPlan } from './plan';
import type { IsShared } from './rules';
import { stampUnchanged } from './stamp';

/** What is noted of a batch before it is posted, so that a lost answer can be settled later. */
export const postOf = (plan: UploadPlan, ms: number, body: NotedPost['body']): NotedPost => ({
  ms,
  body,
  sent: Object.fromEntries(plan.send),
  files: versionsAfter(plan, ms),
});

/** The noted post has arrived: the copy here is that version now. Files that were changed meanwhile stay changed. */
export async function noteUpload(folder: string, note: WorldNoteFile): Promise<void> {
  const { post } = await note.read();
  if (!post) return;
  const { ms, files, sent } = post;
  const stamped = await stampUnchanged(folder, Object.entries(sent), ms);
  await note.update((stored) => {
    const kept = Object.entries(stored.known ?? {}).filter(([path, file]) => file.ms === files[path]);
    // What was changed meanwhile is still known by what was sent of it.
    const known = { ...Object.fromEntries(kept), ...sent, ...stamped };
    return { ...stored, version: ms, files, known, isChosen: undefined, isFirst: undefined, post: undefined };
  });
}

/**
 * The user wants the copy here to replace what others have uploaded. From now on it counts as grown from their version,
 * and the next upload sends and deletes whatever is different.
 */
export async function chooseLocal(note: WorldNoteFile, cloud: CloudWorld, isShared: IsShared): Promise<void> {
  const { wanted } = chooseStorable(cloud, isShared); // nobody here has deleted the others
  const files = Object.fromEntries([...wanted].map(([path, { ms }]) => [path, ms]));
  await note.update((stored) => ({ ...stored, version: cloud.version, files, isChosen: true }));
}
