import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { makeFolder } from '#node/places';
import { application } from '../../../application';
import { untilSettled } from '../../servers/backups';
import {
  batchTimeOf,
  type CloudWorld,
  folderHashOf,
  hasChanges,
  isSameFile,
  type LocalWorld,
  listForUpload,
  lookAt,
  nextBatchMs,
  objectNameOf,
  planUpload,
  postOf,
  type UploadPlan,
} from '../world-files';
import { fetchCloudVersion, fetchCloudWorld } from './cloud-index';
import { type PackedFile, packFile } from './pack';
import { cloudTransferFilePercent } from './progress-rules';
import { reported, type Tell } from './report';
import { noteAndPost, settlePost } from './settle-post';
import { type SharedWorld, showVersion } from './shared-world';
import { inGroups, sideBySide } from './side-by-side';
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
      return await new Upload(world, options, tell, place).run();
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

class Upload {
  constructor(
    private readonly world: SharedWorld,
    private readonly options: UploadOptions,
    private readonly tell: Tell,
    private readonly place: string,
  ) {}

  async run(): Promise<Uploaded> {
    const { world, options } = this;
    const { signal } = options;
    await untilSettled(world.serverId);
    await settlePost(world, signal);
    const cloud = await fetchCloudWorld(world.cloudServerId);
    const { capture, packed } = await this.#pack(cloud);
    const { local, plan } = capture;
    const { leftOut } = local;
    if (!hasChanges(plan)) return { hasChanges: false, leftOut };

    const ms = nextBatchMs(cloud);
    await this.#send(packed, ms);

    const body: BatchPost = {
      server_id: world.cloudServerId,
      timestamp: batchTimeOf(ms),
      folder_hash: folderHashOf(local, await world.note.read(), { plan, ms }),
      uploaded_files: packed.map(({ path }) => ({ filename: path, origRelativePath: path })),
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

  /** Compresses what has changed. Begins anew when somebody changes it meanwhile, such as a game that starts. */
  async #pack(
    cloud: CloudWorld,
  ): Promise<{ readonly capture: Capture; readonly packed: readonly PackedFile[] }> {
    for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt++) {
      const capture = await this.#capture(cloud);
      const isCopy = capture.from !== this.world.folder;
      try {
        const packed = await this.#compress(capture, isCopy);
        if (isCopy || (await this.#isUnchanged(capture.plan))) return { capture, packed };
      } catch (error) {
        if (isCopy || codeOf(error) !== 'ENOENT') throw error;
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

  async #isUnchanged({ send }: UploadPlan): Promise<boolean> {
    for (const [path, file] of send) {
      if (!isSameFile(await lookAt(this.world.folder, path), file)) return false;
    }
    return true;
  }

  #counter(phase: 'compressing' | 'uploading', total: number): () => void {
    let done = 0;
    const tell = () => this.tell(phase, done, total, cloudTransferFilePercent(done, total));
    if (total > 0) tell();
    return () => {
      done += 1;
      tell();
    };
  }

  async #compress({ plan, from }: Capture, isCopy: boolean): Promise<readonly PackedFile[]> {
    const { signal } = this.options;
    const count = this.#counter('compressing', plan.send.size);
    await makeFolder(this.place);
    const files = [...plan.send.keys()].map((path, index) => ({
      path,
      packed: join(this.place, `${index}.gz`),
    }));
    return sideBySide(files, AT_ONCE, signal, async ({ path, packed }, shared) => {
      const source = join(from, path);
      const { size, sha1 } = await packFile(source, packed, shared);
      if (isCopy) await rm(source);
      count();
      return { path, packed, size, sha1, objectName: objectNameOf(path) };
    });
  }

  async #send(files: readonly PackedFile[], ms: number): Promise<void> {
    const { cloudServerId } = this.world;
    const { signal } = this.options;
    const count = this.#counter('uploading', files.length);
    for (const group of inGroups(files, PLACES_AT_ONCE)) {
      const places = await presignUploads(cloudServerId, ms, group, signal);
      await sideBySide(places, AT_ONCE, signal, async ({ file, ...place }, shared) => {
        const renew = () => presignUploads(cloudServerId, ms, [file], shared);
        await storeObject(file, place, renew, shared);
        await rm(file.packed);
        count();
      });
    }
  }
}
