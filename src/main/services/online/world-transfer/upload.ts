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
  folderHashOf,
  hasChanges,
  holdsTunnelKey,
  isSameFile,
  type LocalWorld,
  listForUpload,
  lookAt,
  nextBatchMs,
  notedWorld,
  noticeMovedFiles,
  objectNameOf,
  postOf,
  runInSteps,
  settleMerge,
  type UploadPlan,
  uploadSteps,
  withoutTunnelKey,
} from '../world-files';
import { fetchCloudVersion, fetchCloudWorld } from './cloud-index';
import { type GivesUp, Movement } from './movement';
import { tellOutcome } from './notes';
import { type PackedFile, packFile, type ReadFile } from './pack';
import { cloudTransferFilePercent } from './progress-rules';
import { reported, type Tell } from './report';
import { noteAndPost, settlePost } from './settle-post';
import { type SharedWorld, showVersion } from './shared-world';
import { whileWorldIsStill } from './still-world';
import { storeObject } from './storage';
import { type BatchPost, presignUploads } from './web-api';

const AT_ONCE = 16;
/** Places in the storage expire: they are asked for when their files have their turn. */
const PLACES_AT_ONCE = 200;
/** The storage takes longer to answer than to receive such a file, so more of them are sent at a time. */
const SMALL_FILE = 64 * 1024;
const SMALL_AT_ONCE = 32;
/** While one group of small files is sent, the places of the next are asked for. */
const SMALL_GROUPS_AT_ONCE = 2;
const LOOKS_AT_ONCE = 64;
const MOST_ATTEMPTS = 3;

export interface UploadOptions {
  readonly signal: AbortSignal;
  /** Fails when somebody else has the role of the host now. Asked right before the new version counts. */
  readonly confirmRole: (signal: AbortSignal) => Promise<unknown>;
  /** Aborted as soon as a start of the server waits for this upload: until then the server does not come up. */
  readonly startWaits?: AbortSignal;
  /** Asked while nothing of it gets through to the storage any more. Otherwise it is tried on for long. */
  readonly givesUp?: GivesUp;
}

export interface Uploaded {
  readonly hasChanges: boolean;
  /** Files whose names mean something else on other systems. They stay here. */
  readonly leftOut: readonly string[];
}

/**
 * Sends what has changed in a shared world since it was last the same as in the cloud, as one new version. Only for
 * whoever has the role of the host, and only one transfer of a world at a time.
 */
export function uploadWorld(world: SharedWorld, options: UploadOptions): Promise<Uploaded> {
  return reported(world, 'upload', options, async (tell) => {
    const place = join(
      application.userDataDir,
      'vezorIvarive-uploads',
      encodeURIComponent(world.cloudServerId),
    );
    await removeTree(place); // of a run that was cut short
    try {
      const uploaded = await new Upload(world, options, tell, place).run();
      await tellOutcome(world, 'upload', uploaded);
      return uploaded;
    } finally {
      await removeTree(place).catch(() => {});
      await showVersion(world).catch((error) =>
        console.error('[BACKUP] Failed to update lastUploaded:', error),
      );
    }
  });
}

/** What has changed, as it was at one moment. */
interface Capture {
  readonly local: LocalWorld;
  readonly plan: UploadPlan;
  /** Where these files lie: in copies while a game runs, which goes on playing. */
  readonly from: string;
}

/** Compressed files that are sent together. */
interface Group {
  readonly files: readonly PackedFile[];
  /** The file that has the contents of small ones, one after another. */
  readonly packed?: string;
}

interface Packing {
  readonly signal: AbortSignal;
  readonly onPacked: (group: Group, read: Iterable<readonly [path: string, file: ReadFile]>) => void;
}

/** Files were changed while they were read. */
class Changed extends Error {}

class Upload {
  readonly #movement = new Movement();
  readonly #packed: string;

  constructor(
    private readonly world: SharedWorld,
    private readonly options: UploadOptions,
    private readonly tell: Tell,
    private readonly place: string,
  ) {
    this.#packed = join(place, 'packed');
  }

  async run(): Promise<Uploaded> {
    const { world, options } = this;
    const { signal, startWaits = signal } = options;
    await abortable(untilSettled(world.serverId), AbortSignal.any([signal, startWaits])).catch(() => {});
    throwIfAborted(signal);
    await settleMerge(world.folder, world.note);
    await settlePost(world, signal);
    await noticeMovedFiles(world.folder, world.note, signal);
    const cloud = await this.#readCloud();
    const ms = nextBatchMs(cloud);
    const { local, plan } = await this.#send(cloud, ms);
    const { leftOut } = local;
    if (!hasChanges(plan)) return { hasChanges: false, leftOut };

    const body: BatchPost = {
      server_id: world.cloudServerId,
      timestamp: batchTimeOf(ms),
      folder_hash: folderHashOf(local, await world.note.read(), { plan, ms }),
      uploaded_files: [...plan.send.keys()].map((path) => ({ filename: path, origRelativePath: path })),
      deleted_files: plan.withdraw,
    };
    await options.confirmRole(signal);
    if ((await fetchCloudVersion(world.cloudServerId)) !== cloud.version) {
      throw new FailureError('sharedWorldMovedOn');
    }
    throwIfAborted(signal);
    await noteAndPost(world, postOf(plan, ms, { ...body }), signal);
    return { hasChanges: true, leftOut };
  }

  /** While nobody else has uploaded, it is as noted here. The index of an old world has a hundred thousand rows. */
  async #readCloud(): Promise<CloudWorld> {
    const { note, cloudServerId } = this.world;
    const noted = notedWorld(await note.read());
    const isKnown =
      noted?.version !== undefined && (await fetchCloudVersion(cloudServerId)) === noted.version;
    return isKnown ? noted : fetchCloudWorld(cloudServerId);
  }

  /** Brings what has changed into the storage. Begins anew when it changes meanwhile, as when a game starts. */
  async #send(cloud: CloudWorld, ms: number): Promise<Capture> {
    for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt++) {
      const capture = await this.#capture(cloud);
      if (!hasChanges(capture.plan)) return capture;
      try {
        const read = await this.#sendCapture(capture, ms);
        // Of a file that grew meanwhile less was sent than there is: then it does not count as sent.
        const send = new Map(
          [...capture.plan.send].map(([path, file]) => [path, { ...file, ...read.get(path) }]),
        );
        return { ...capture, plan: { ...capture.plan, send } };
      } catch (error) {
        const isGone = codeOf(error) === 'ENOENT' && capture.from === this.world.folder;
        if (!isGone && !(error instanceof Changed)) throw error;
      }
    }
    throw new FailureError('worldKeepsChanging');
  }

  #capture(cloud: CloudWorld): Promise<Capture> {
    const { folder, isShared, note, serverId } = this.world;
    const { signal } = this.options;
    return whileWorldIsStill(serverId, async (still) => {
      const noted = await note.read();
      const local = await listForUpload(folder, isShared, { signal, expected: noted.files });
      const plan = await runInSteps(uploadSteps({ cloud, local, note: noted, isShared }));
      if (!still) return { local, plan, from: folder };
      const from = join(this.place, 'still');
      const copied = new Set(await still.copy([...plan.send.keys()], from, signal));
      const isThere = ([path]: readonly [string, unknown]) => copied.has(path) || !plan.send.has(path);
      return {
        local: { ...local, files: new Map([...local.files].filter(isThere)) },
        plan: { ...plan, send: new Map([...plan.send].filter(isThere)) },
        from,
      };
    });
  }

  /** Sends the first files while others are still being compressed. Returns what was read of each. */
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
    const tell = () => {
      const [phase, done] = isPacked ? (['uploading', sent] as const) : (['compressing', read.size] as const);
      const percent = cloudTransferFilePercent(done, total);
      // The last percent is for the post, which makes these files the new version.
      if (percent !== undefined) this.tell(phase, done, total, isPacked ? Math.min(99, percent) : percent);
    };

    const pack = async (signal: AbortSignal) => {
      const onPacked: Packing['onPacked'] = (group, files) => {
        for (const [path, file] of files) read.set(path, file);
        if (group.packed) groups.push(group);
        else single.push(...group.files);
        tell();
        wake();
      };
      await this.#pack(capture, { signal, onPacked });
      isPacked = true;
      tell();
      wake();
    };
    const send = (next: () => Group | undefined) => async (signal: AbortSignal) => {
      for (;;) {
        const group = next();
        if (group) {
          await this.#sendGroup(group, ms, signal, () => {
            sent += 1;
            tell();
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
    tell();
    const { signal, givesUp = () => false } = this.options;
    if (total === 0)
      await presignUploads(this.world.cloudServerId, ms, [], signal); // begins the batch
    else {
      await this.#movement.watch(signal, givesUp, (watched) =>
        mapConcurrently(work, work.length, watched, (step, shared) => step(shared)),
      );
    }
    return read;
  }

  async #pack({ plan, from }: Capture, packing: Packing): Promise<void> {
    const { folder } = this.world;
    await removeTree(this.#packed); // of an attempt that found changed files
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
    await mapConcurrently([...plan.send], LOOKS_AT_ONCE, packing.signal, async ([path, file]) => {
      if (!isSameFile(await lookAt(folder, path), file)) throw new Changed(path);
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
    const files = group.packed ? await takeApart(group.files, group.packed) : group.files;
    const ask = () => presignUploads(cloudServerId, ms, files, signal);
    const places = await this.#movement.carry(service, ask);
    const width = group.packed ? SMALL_AT_ONCE : AT_ONCE;
    await mapConcurrently(places, width, signal, async ({ file, ...place }, shared) => {
      const renew = () => presignUploads(cloudServerId, ms, [file], shared);
      await storeObject(file, place, renew, { signal: shared, movement: this.#movement });
      if (typeof file.packed === 'string') await rm(file.packed);
      onSent();
    });
  }
}

/** Reads the contents of small files out of the one that has them all, and deletes that. */
async function takeApart(files: readonly PackedFile[], packed: string): Promise<readonly PackedFile[]> {
  const content = await readFile(packed);
  await rm(packed);
  let end = 0;
  return files.map((file) => {
    const start = end;
    end += file.size;
    return { ...file, packed: content.subarray(start, end) };
  });
}
