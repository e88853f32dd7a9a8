import { stampUnchanged } from './file-times';
import type { KnownFiles, LocalWorld } from './local-world';
import { chooseStorable, type UploadPlan, type WorldLists } from './plan';
import {
  eachInSteps,
  emptyRecord,
  entriesOf,
  filterInSteps,
  recordInSteps,
  runInSteps,
  type Steps,
} from './steps';
import type { PendingPost, WorldNote, WorldNoteFile } from './world-note';

/** The record of a batch before its post, so that a lost response can be resolved later. */
export const pendingPostFor = (
  plan: UploadPlan,
  ms: number,
  body: PendingPost['body'],
): Promise<PendingPost> => runInSteps(pendingPostSteps(plan, ms, body));

function* pendingPostSteps(
  { send, same }: UploadPlan,
  ms: number,
  body: PendingPost['body'],
): Steps<PendingPost> {
  const sent = yield* recordInSteps(send);
  const files = Object.assign(emptyRecord<number>(), same);
  yield* eachInSteps(send.keys(), (path) => {
    files[path] = ms;
  });
  return { ms, body, sent, files };
}

/** After a successful post, records the local copy as the new version. Files that changed meanwhile stay changed. */
export async function recordUpload(folder: string, note: WorldNoteFile): Promise<void> {
  const { post } = await note.read();
  if (!post) return;
  const { ms, files, sent } = post;
  const stamped = await stampUnchanged(folder, Object.entries(sent), ms);
  await note.update(async (stored) => {
    const knownFiles = await runInSteps(knownFileSteps(stored.known, post, stamped));
    return {
      ...stored,
      version: ms,
      files,
      known: knownFiles,
      chosen: undefined,
      isFirst: undefined,
      post: undefined,
    };
  });
}

function* knownFileSteps(
  knownFiles: KnownFiles = {},
  { files, sent }: PendingPost,
  stamped: KnownFiles,
): Steps<KnownFiles> {
  const kept = yield* filterInSteps(entriesOf(knownFiles), ([path, file]) => file.ms === files[path]);
  // For files that changed meanwhile, the uploaded state is kept.
  return yield* recordInSteps(kept, entriesOf(sent), entriesOf(stamped));
}

/**
 * For a user who replaces the cloud's copy with the local one. The local copy then counts as based on the cloud's version,
 * so that the next upload sends and deletes all differences.
 */
export async function preferLocalCopy(
  note: WorldNoteFile,
  { cloud, local, isSharedFile }: Omit<WorldLists, 'note'>,
): Promise<void> {
  const { wanted: storableFiles } = chooseStorable(cloud, isSharedFile); // files that this system cannot store were not deleted here
  const files = Object.fromEntries([...storableFiles].map(([path, { ms }]) => [path, ms]));
  await noteChosenCopy(note, local, { version: cloud.version, files });
}

/** Notes which copy the user has chosen. The user is asked again only after replacing its worlds. */
export async function noteChosenCopy(
  note: WorldNoteFile,
  { files }: LocalWorld,
  base: Pick<WorldNote, 'version' | 'files'> = {},
): Promise<void> {
  const chosen = await runInSteps(recordInSteps(files));
  await note.update((stored) => ({ ...stored, ...base, chosen }));
}
