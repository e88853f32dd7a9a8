import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { abortable, throwIfAborted } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { FileThread } from '#node/folders/file-thread';
import { removeTree } from '#node/folders/remove';
import { inGroups, mapConcurrently } from '#node/map-concurrently';
import { makeFolder } from '#node/paths';
import { services } from '#node/services';
import { application } from '../../../application';
import { untilSettled } from '../../servers/backups';
import {
  batchTimeOf,
  type CloudWorld,
  eachInSteps,
  folderHashOf,
  hasChanges,
  holdsTunnelKey,
  isSameFile,
  type KnownFile,
  type LocalWorld,
  lastSyncedWorld,
  listForUpload,
  nextBatchMs,
  objectNameOf,
  pendingPostFor,
  resolveInterruptedMerge,
  runInSteps,
  statLocalFile,
  type UploadPlan,
  uploadSteps,
  withoutTunnelKey,
} from '../world-files';
import { fetchCloudVersion, fetchCloudWorld } from './cloud-index';
import { type PackedFile, packFile, type ReadFile } from './pack-file';
import { withPausedWorld } from './paused-world';
import { recordAndPost, resolvePendingPost } from './pending-post';
import { notifyOutcome } from './player-messages';
import { cloudTransferFilePercent } from './progress-rules';
import { copyVersionToRecord, type SharedWorld } from './shared-world';
import { type ShouldGiveUp, StallDetector } from './stall-detector';
import { storeObject } from './storage';
import { type ReportProgress, withTransferEvents } from './transfer-events';
import { type BatchPost, presignUploads } from './web-api';

const AT_ONCE = 16;
/** Upload addresses expire, so they are requested in groups shortly before use. */
const PLACES_AT_ONCE = 200;
/** Small enough for a slow connection to send all parallel uploads within seconds. */
const SMALL_FILE = 16 * 1024;
const SMALL_AT_ONCE = 32;
/** While one group of small files is sent, the addresses of the next group are requested. */
const SMALL_GROUPS_AT_ONCE = 2;
const CHECKS_AT_ONCE = 64;
const MAX_ATTEMPTS = 3;

export interface UploadOptions {
  readonly signal: AbortSignal;
  /** Rejects when another member has the host role now. Called right before the post of the new version. */
  readonly confirmRole: (signal: AbortSignal) => Promise<unknown>;
  /** Aborted when a start of the server waits for this upload, which then stops waiting for backups. */
  readonly startWaits?: AbortSignal;
  /** Called while the upload is stalled. Without this option the upload keeps trying for a long time. */
  readonly shouldGiveUp?: ShouldGiveUp;
}

export interface Uploaded {
  readonly hasChanges: boolean;
  /** Files that were not uploaded, because other systems would read their names differently. */
  readonly skippedFiles: readonly string[];
}

/**
 * Uploads all changes since the last sync as one new version. The caller must have the host role, and run only one transfer
 * of a world at a time.
 */
export function uploadWorld(world: SharedWorld, options: UploadOptions): Promise<Uploaded> {
  return withTransferEvents(world, 'upload', options, async (reportProgress) => {
    const workFolder = join(
      application.userDataDir,
      'vezorIvarive-uploads',
      encodeURIComponent(world.cloudServerId),
    );
    await removeTree(workFolder); // left by an interrupted upload
    try {
      const uploaded = await new Upload(world, options, reportProgress, workFolder).run();
      await notifyOutcome(world, 'upload', uploaded);
      return uploaded;
    } finally {
      await removeTree(workFolder).catch(() => {});
      await copyVersionToRecord(world).catch((error) =>
        console.error('[BACKUP] Failed to update lastUploaded:', error),
      );
    }
  });
}

/** A consistent state of the changed files. */
interface Capture {
  readonly local: LocalWorld;
  readonly plan: UploadPlan;
  /** The folder with these files: the server folder, or a copy while a game is running. */
  readonly from: string;
}

/**
 * Leaves out changed files that disappeared before they were copied. The cloud's version of them still counts as known, so
 * that the next upload deletes or replaces it.
 */
function withoutLostFiles(
  { local, plan }: Omit<Capture, 'from'>,
  copied: ReadonlySet<string>,
  cloud: CloudWorld,
): Omit<Capture, 'from'> {
  if (copied.size === plan.send.size) return { local, plan };
  const files = new Map(local.files);
  const send = new Map(plan.send);
  const same = { ...plan.same };
  for (const [path, file] of plan.send) {
    if (copied.has(path)) continue;
    send.delete(path);
    files.delete(path);
    const known = cloud.files.get(path);
    if (!known) continue;
    files.set(path, { ...file, ms: known.ms });
    same[path] = known.ms;
  }
  return { local: { ...local, files }, plan: { ...plan, send, same } };
}

/** Compressed files that are sent together. */
interface Group {
  readonly files: readonly PackedFile[];
  /** One file with the compressed contents of all `files` in order, for groups of small files. */
  readonly packed?: string;
}

interface Packing {
  readonly signal: AbortSignal;
  readonly onPacked: (group: Group, read: Iterable<readonly [path: string, file: ReadFile]>) => void;
}

/** Files changed while they were being read. */
class FilesChangedError extends Error {}

class Upload {
  readonly #stallDetector = new StallDetector();
  readonly #packed: string;

  constructor(
    private readonly world: SharedWorld,
    private readonly options: UploadOptions,
    private readonly reportProgress: ReportProgress,
    private readonly workFolder: string,
  ) {
    this.#packed = join(workFolder, 'packed');
  }

  async run(): Promise<Uploaded> {
    const { world, options } = this;
    const { signal, startWaits = signal } = options;
    await abortable(untilSettled(world.serverId), AbortSignal.any([signal, startWaits])).catch(() => {});
    throwIfAborted(signal);
    await resolveInterruptedMerge(world.folder, world.note);
    await resolvePendingPost(world, signal);
    const cloud = await this.#readCloud();
    const ms = nextBatchMs(cloud);
    const { local, plan } = await this.#send(cloud, ms);
    const { skippedFiles } = local;
    if (!hasChanges(plan)) return { hasChanges: false, skippedFiles };

    const body: BatchPost = {
      server_id: world.cloudServerId,
      timestamp: batchTimeOf(ms),
      folder_hash: await folderHashOf(local, await world.note.read(), { plan, ms }),
      uploaded_files: [...plan.send.keys()].map((path) => ({ filename: path, origRelativePath: path })),
      deleted_files: plan.deletions,
    };
    await options.confirmRole(signal);
    if ((await fetchCloudVersion(world.cloudServerId)) !== cloud.version) {
      throw new FailureError('sharedWorldMovedOn');
    }
    throwIfAborted(signal);
    await recordAndPost(world, await pendingPostFor(plan, ms, { ...body }), signal);
    return { hasChanges: true, skippedFiles };
  }

  /** Uses the local record if the version is unchanged, because the index of an old world has a hundred thousand rows. */
  async #readCloud(): Promise<CloudWorld> {
    const { note, cloudServerId } = this.world;
    const noted = lastSyncedWorld(await note.read());
    const isKnown =
      noted?.version !== undefined && (await fetchCloudVersion(cloudServerId)) === noted.version;
    return isKnown ? noted : fetchCloudWorld(cloudServerId);
  }

  /** Sends the changed files to the storage. Starts again when files change meanwhile, for example when a game starts. */
  async #send(cloud: CloudWorld, ms: number): Promise<Capture> {
    for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
      const capture = await this.#capture(cloud);
      if (!hasChanges(capture.plan)) return capture;
      try {
        const read = await this.#sendCapture(capture, ms);
        // Records the size that was really read, so that a file that grew meanwhile still counts as changed.
        const send = new Map<string, KnownFile>();
        const addRead = eachInSteps(capture.plan.send, ([path, file]) => {
          send.set(path, { ...file, ...read.get(path) });
        });
        await runInSteps(addRead);
        return { ...capture, plan: { ...capture.plan, send } };
      } catch (error) {
        const isGone = codeOf(error) === 'ENOENT' && capture.from === this.world.folder;
        if (!isGone && !(error instanceof FilesChangedError)) throw error;
      }
    }
    throw new FailureError('worldKeepsChanging');
  }

  #capture(cloud: CloudWorld): Promise<Capture> {
    const { folder, isSharedFile, note, serverId } = this.world;
    const { signal } = this.options;
    return withPausedWorld(serverId, async (paused) => {
      const local = await listForUpload(folder, isSharedFile, note, { signal });
      const plan = await runInSteps(uploadSteps({ cloud, local, note: await note.read(), isSharedFile }));
      if (!paused) return { local, plan, from: folder };
      const from = join(this.workFolder, 'still');
      const copied = new Set(await paused.copy([...plan.send.keys()], from, signal));
      return { ...withoutLostFiles({ local, plan }, copied, cloud), from };
    });
  }

  /** Sends the first files while others are still being compressed. Returns the read size and hash of each file. */
  async #sendCapture(capture: Capture, ms: number): Promise<ReadonlyMap<string, ReadFile>> {
    const read = new Map<string, ReadFile>();
    const total = capture.plan.send.size;
    const single: PackedFile[] = [];
    const groups: Group[] = [];
    let sent = 0;
    let isPacked = false;
    const waiting: (() => void)[] = [];
    const wake = () => {
      for (const resume of waiting.splice(0)) resume();
    };
    const showProgress = () => {
      const [phase, done] = isPacked ? (['uploading', sent] as const) : (['compressing', read.size] as const);
      const percent = cloudTransferFilePercent(done, total);
      // The last percent is for the post of the new version.
      if (percent !== undefined)
        this.reportProgress(phase, done, total, isPacked ? Math.min(99, percent) : percent);
    };

    const pack = async (signal: AbortSignal) => {
      const onPacked: Packing['onPacked'] = (group, files) => {
        for (const [path, file] of files) read.set(path, file);
        if (group.packed) groups.push(group);
        else single.push(...group.files);
        showProgress();
        wake();
      };
      await this.#pack(capture, { signal, onPacked });
      isPacked = true;
      showProgress();
      wake();
    };
    const send = (next: () => Group | undefined) => async (signal: AbortSignal) => {
      for (;;) {
        const group = next();
        if (group) {
          await this.#sendGroup(group, ms, signal, () => {
            sent += 1;
            showProgress();
          });
        } else if (isPacked) return;
        else await abortable(new Promise<void>((resolve) => waiting.push(resolve)), signal);
      }
    };
    const nextSingle = () => (single.length > 0 ? { files: single.splice(0, PLACES_AT_ONCE) } : undefined);
    const work = [
      pack,
      send(nextSingle),
      ...Array.from({ length: SMALL_GROUPS_AT_ONCE }, () => send(() => groups.shift())),
    ];
    showProgress();
    const { signal, shouldGiveUp = () => false } = this.options;
    if (total === 0)
      await presignUploads(this.world.cloudServerId, ms, [], signal); // creates the batch
    else {
      await this.#stallDetector.watch(signal, shouldGiveUp, (watched) =>
        mapConcurrently(work, work.length, watched, (step, shared) => step(shared)),
      );
    }
    return read;
  }

  async #pack({ plan, from }: Capture, packing: Packing): Promise<void> {
    const { folder } = this.world;
    await removeTree(this.#packed); // left by an attempt that found changed files
    await makeFolder(this.#packed);
    const isSmall = (path: string) => (plan.send.get(path)?.size ?? 0) <= SMALL_FILE && !holdsTunnelKey(path);
    const paths = [...plan.send.keys()];
    const small = paths.filter(isSmall);
    const hasMany = small.length > PLACES_AT_ONCE;
    const single = hasMany ? paths.filter((path) => !isSmall(path)) : paths;
    const work = [
      () => this.#packSingly(single, from, packing),
      ...(hasMany ? [() => this.#packTogether(small, from, packing)] : []),
    ];
    await mapConcurrently(work, work.length, packing.signal, (step) => step());
    if (from !== folder) return;
    await mapConcurrently([...plan.send], CHECKS_AT_ONCE, packing.signal, async ([path, file]) => {
      if (!isSameFile(await statLocalFile(folder, path), file)) throw new FilesChangedError(path);
    });
  }

  async #packSingly(paths: readonly string[], from: string, { signal, onPacked }: Packing): Promise<void> {
    await mapConcurrently(paths, AT_ONCE, signal, async (path, shared) => {
      const source = join(from, path);
      const packed = join(this.#packed, `${randomUUID()}.gz`);
      const change = holdsTunnelKey(path) ? withoutTunnelKey : undefined;
      const { read, ...result } = await packFile(source, packed, shared, change);
      if (from !== this.world.folder) await rm(source);
      onPacked({ files: [{ ...result, packed, objectName: objectNameOf(path) }] }, [[path, read]]);
    });
  }

  async #packTogether(paths: readonly string[], from: string, packing: Packing): Promise<void> {
    const thread = new FileThread();
    try {
      for (const group of inGroups(paths, PLACES_AT_ONCE)) {
        throwIfAborted(packing.signal);
        const packed = join(this.#packed, `${randomUUID()}.gz`);
        const sources = group.map((path) => join(from, path));
        const [results = []] = await thread.run([{ kind: 'gzip', from: sources, to: packed }]);
        const done = group.flatMap((path, index) => {
          const result = results[index];
          return result ? [{ path, ...result }] : [];
        });
        const files = done.map(({ path, packedSize, packedSha1 }) => ({
          objectName: objectNameOf(path),
          packed,
          size: packedSize,
          sha1: packedSha1,
        }));
        if (files.length > 0) {
          packing.onPacked(
            { files, packed },
            done.map(({ path, size, content }) => [path, { size, content }]),
          );
        }
        const left = group.filter((_, index) => !results[index]);
        await this.#packSingly(left, from, packing);
      }
    } finally {
      await thread.end();
    }
  }

  async #sendGroup(group: Group, ms: number, signal: AbortSignal, onSent: () => void): Promise<void> {
    const { cloudServerId } = this.world;
    const service = services().webApi.replace(/^https?:\/\//, '');
    const files = group.packed ? await splitPackedFile(group.files, group.packed) : group.files;
    const ask = () => presignUploads(cloudServerId, ms, files, signal);
    const places = await this.#stallDetector.track(service, ask);
    const width = group.packed ? SMALL_AT_ONCE : AT_ONCE;
    await mapConcurrently(places, width, signal, async ({ file, ...place }, shared) => {
      const renew = () => presignUploads(cloudServerId, ms, [file], shared);
      await storeObject(file, place, renew, { signal: shared, stallDetector: this.#stallDetector });
      if (typeof file.packed === 'string') await rm(file.packed);
      onSent();
    });
  }
}

/** Splits a common file into the contents of its small files, and deletes the common file. */
async function splitPackedFile(files: readonly PackedFile[], packed: string): Promise<readonly PackedFile[]> {
  const content = await readFile(packed);
  await rm(packed);
  let end = 0;
  return files.map((file) => {
    const start = end;
    end += file.size;
    return { ...file, packed: content.subarray(start, end) };
  });
}
