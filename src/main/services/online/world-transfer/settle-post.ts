import { throwIfAborted } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { type NotedPost, noteUpload } from '../world-files';
import { fetchCloudVersion } from './cloud-index';
import { settleRestore } from './settle-restore';
import type { SharedWorld } from './shared-world';
import { type BatchPost, isRefused, postBatch } from './web-api';

/*
 * The post of a batch makes it the version that everybody gets. Its answer can get lost, and the post can arrive late. So
 * it is noted before it is sent, and nothing else is done with the world before it is known what became of it.
 */

const strike = ({ note }: SharedWorld) => note.update((stored) => ({ ...stored, post: undefined }));

/** Notes a post and sends it. */
export async function noteAndPost(world: SharedWorld, post: NotedPost, signal: AbortSignal): Promise<void> {
  await world.note.update((stored) => ({ ...stored, post }));
  await send(world, post, signal);
}

async function send(world: SharedWorld, post: NotedPost, signal: AbortSignal): Promise<void> {
  try {
    await postBatch(post.body as unknown as BatchPost, signal);
  } catch (error) {
    throwIfAborted(signal);
    if (!isRefused(error)) throw new FailureError('uploadUnanswered', undefined, { cause: error });
    // An earlier attempt may have arrived, whose answer was lost.
    if ((await fetchCloudVersion(world.cloudServerId)) !== post.ms) {
      await strike(world);
      throw error;
    }
  }
  await noteUpload(world.folder, world.note);
}

/**
 * Finds out what became of a post without an answer, and sends it again when it never arrived; of a restore as well. Only
 * for whoever has the role of the host.
 */
export async function settlePost(world: SharedWorld, signal: AbortSignal): Promise<void> {
  await settleRestore(world, signal);
  const { post, version } = await world.note.read();
  if (!post) return;
  const current = await fetchCloudVersion(world.cloudServerId);
  if (current === post.ms) await noteUpload(world.folder, world.note);
  else if (current === version) await send(world, post, signal);
  else await strike(world); // others have gone on from the version before
}
