import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { abortable, throwIfAborted } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { makeFolder } from '#node/places';
import { services } from '#node/services';
import { sideBySide } from '#node/side-by-side';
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
  planUpload,
  postOf,
  settleMerge,
  type UploadPlan,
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
    await rm(place, { recursive: true, force: true }); // of a run that was cut short
    try {
      const uploaded = await new Upload(world, options, tell, place).run();
      await tellOutcome(world, 'upload', uploaded);
      return uploaded;
    } finally {
      await rm(place, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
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

/** Files were changed while they were read. */
class Changed extends Error {}

class Upload {
  readonly #movement = new Movement();

  constructor(
    private readonly world: SharedWorld,
    private readonly options: UploadOptions,
    private readonly tell: Tell,
    private readonly place: string,
  ) {}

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
      const plan = planUpload({ cloud, local, note: noted, isShared });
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
    const ready: PackedFile[] = [];
    const counts = { packed: 0, sent: 0 };
    let isPacked = false;
    let wake = () => {};
    const tell = () => {
      const [phase, done] = isPacked
        ? (['uploading', counts.sent] as const)
        : (['compressing', counts.packed] as const);
      if (total > 0) this.tell(phase, done, total, cloudTransferFilePercent(done, total));
    };

    const pack = async (signal: AbortSignal) => {
      await this.#pack(capture, signal, (path, file) => {
        read.set(path, file.read);
        ready.push(file);
        counts.packed += 1;
        tell();
        wake();
      });
      isPacked = true;
      tell();
      wake();
    };
    const send = async (signal: AbortSignal) => {
      while (!isPacked || ready.length > 0) {
        const group = ready.splice(0, PLACES_AT_ONCE);
        if (group.length === 0) {
          await abortable(new Promise<void>((resolve) => (wake = resolve)), signal);
          continue;
        }
        await this.#sendGroup(group, ms, signal, () => {
          counts.sent += 1;
          tell();
        });
      }
    };
    tell();
    const { signal, givesUp = () => false } = this.options;
    if (total === 0)
      await presignUploads(this.world.cloudServerId, ms, [], signal); // begins the batch
    else {
      await this.#movement.watch(signal, givesUp, (watched) =>
        sideBySide([pack, send], 2, watched, (work, shared) => work(shared)),
      );
    }
    return read;
  }

  async #pack(
    { plan, from }: Capture,
    signal: AbortSignal,
    onPacked: (path: string, file: PackedFile & { readonly read: ReadFile }) => void,
  ): Promise<void> {
    const { folder } = this.world;
    const isCopy = from !== folder;
    await makeFolder(this.place);
    await sideBySide([...[...plan.send.keys()].entries()], AT_ONCE, signal, async ([index, path], shared) => {
      const source = join(from, path);
      const packed = join(this.place, `${index}.gz`);
      const change = holdsTunnelKey(path) ? withoutTunnelKey : undefined;
      const result = await packFile(source, packed, shared, change);
      if (isCopy) await rm(source);
      onPacked(path, { ...result, packed, objectName: objectNameOf(path) });
    });
    if (isCopy) return;
    for (const [path, file] of plan.send) {
      if (!isSameFile(await lookAt(folder, path), file)) throw new Changed(path);
    }
  }

  async #sendGroup(
    files: readonly PackedFile[],
    ms: number,
    signal: AbortSignal,
    onSent: () => void,
  ): Promise<void> {
    const { cloudServerId } = this.world;
    const service = services().webApi.replace(/^https?:\/\//, '');
    const silent = new FailureError('serviceSilent', { service });
    const ask = () => presignUploads(cloudServerId, ms, files, signal);
    const places = await this.#movement.carry(silent, ask);
    await sideBySide(places, AT_ONCE, signal, async ({ file, ...place }, shared) => {
      const renew = () => presignUploads(cloudServerId, ms, [file], shared);
      await storeObject(file, place, renew, { signal: shared, movement: this.#movement });
      await rm(file.packed);
      onSent();
    });
  }
}
