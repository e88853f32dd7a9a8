import { abortableSleep } from '#node/cancellation';
import { FailureError, withFullDriveName } from '#node/failure';
import { exists, makeFolder } from '#node/paths';
import { isBackupUnderWay } from '../../servers/list';
import {
  downloadSteps,
  hasFiles,
  listWorld,
  type Merged,
  mergeWorld,
  noticeMovedFiles,
  type DownloadOptions as PlanOptions,
  runInSteps,
  settleMerge,
} from '../world-files';
import { fetchCloudWorld } from './cloud-index';
import { fetchFiles } from './fetch-files';
import { tellOutcome } from './notes';
import { cloudTransferDownloadPercent } from './progress-rules';
import { type OwnEvents, reported } from './report';
import { type SharedWorld, showVersion } from './shared-world';

/** How often a download looks whether a backup of the folder is done. */
const BACKUP_LOOK_MS = 250;

/** The part of the progress that is reached when all files are fetched. The rest is for their way into the folder. */
const FETCHED_SHARE = 0.9;

export interface DownloadOptions extends PlanOptions {
  readonly signal: AbortSignal;
  readonly ownEvents?: OwnEvents;
  /** With an empty cloud there is nothing to do, instead of a failure: the owner's copy is the first. */
  readonly allowIfNoUploadYet?: boolean;
  /** Asked when play that was never sent would give way. Fails to keep the folder as it is. */
  readonly confirm: (unsent: readonly string[]) => Promise<unknown>;
}

export interface Downloaded extends Merged {
  /** Files that this system cannot store under their names. */
  readonly leftOut: readonly string[];
}

/**
 * Brings the copy on this computer to the version in the cloud, as a whole or not at all. Only for whoever has the role of
 * the host, and only one transfer of a world at a time.
 */
export function downloadWorld(world: SharedWorld, options: DownloadOptions): Promise<Downloaded> {
  const { serverId, folder, note, isShared, cloudServerId } = world;
  const { signal, ownEvents, allowIfNoUploadYet = false, confirm, ...planOptions } = options;
  return reported(world, 'download', { signal, ownEvents }, async (tell) => {
    const list = async () => {
      await settleMerge(folder, note);
      if (!(await exists(folder))) return undefined;
      const world = await listWorld(folder, isShared, { signal });
      const moved = await noticeMovedFiles(folder, note, signal, world.files);
      return { ...world, files: new Map([...world.files, ...moved]) };
    };
    const [cloud, found] = await Promise.all([fetchCloudWorld(cloudServerId), list()]);
    if (!hasFiles(cloud)) {
      if (allowIfNoUploadYet) return { leftOut: [] };
      throw new FailureError('cloudEmpty');
    }
    await makeFolder(folder, { evenReserved: true });
    const local = found ?? (await listWorld(folder, isShared, { signal }));
    const lists = { cloud, local, note: await note.read(), isShared };
    const plan = await runInSteps(downloadSteps(lists, planOptions));
    if (plan.hasPlay) await confirm(plan.unsent);

    const total = plan.fetch.filter(({ isEmpty }) => !isEmpty).length;
    const onProgress = (done: number, archives: Parameters<typeof percentOf>[2]) =>
      tell('downloading', done, total, Math.floor(FETCHED_SHARE * percentOf(total, done, archives)));
    let ready = 0;
    const onReady = () => {
      ready += 1;
      const share = FETCHED_SHARE + (1 - FETCHED_SHARE) * (ready / plan.fetch.length);
      tell('downloading', total, total, Math.min(99, Math.floor(100 * share)));
    };
    if (total > 0) onProgress(0, []);
    const merged = await mergeWorld({
      lists,
      options: planOptions,
      plan,
      note,
      signal,
      onReady,
      fetch: async (into) => {
        const contents = await fetchFiles({ cloudServerId, files: plan.fetch, into, signal, onProgress });
        // It would hold half of each version.
        while (isBackupUnderWay(serverId)) await abortableSleep(BACKUP_LOOK_MS, signal);
        return contents;
      },
    }).catch(withFullDriveName(folder));
    await showVersion(world);
    const downloaded = { ...merged, leftOut: plan.leftOut };
    await tellOutcome(world, 'download', downloaded);
    return downloaded;
  });
}

const percentOf = (
  totalFiles: number,
  filesComplete: number,
  zipBatches: Parameters<typeof cloudTransferDownloadPercent>[0]['zipBatches'],
) => cloudTransferDownloadPercent({ totalFiles, filesComplete, zipBatches });
