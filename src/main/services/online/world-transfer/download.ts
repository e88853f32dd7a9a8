import { FailureError, withFullDriveName } from '#node/failure';
import { exists, makeFolder } from '#node/paths';
import { pauseBackups, updateServerInList } from '../../servers/list';
import {
  type DownloadPlanOptions,
  detectReplacedFiles,
  downloadSteps,
  hasFiles,
  listWorld,
  type Merged,
  mergeWorld,
  resolveInterruptedMerge,
  runInSteps,
} from '../world-files';
import { fetchCloudWorld } from './cloud-index';
import { fetchFiles } from './fetch-files';
import { notifyOutcome } from './player-messages';
import { type ArchiveProgress, cloudTransferDownloadPercent } from './progress-rules';
import { copyVersionToRecord, type SharedWorld } from './shared-world';
import { type OwnEvents, withTransferEvents } from './transfer-events';

/** The share of the progress for fetching the files. The rest is for installing them in the folder. */
const FETCHED_SHARE = 0.9;

export interface DownloadOptions extends DownloadPlanOptions {
  readonly signal: AbortSignal;
  readonly ownEvents?: OwnEvents;
  /** Called before world changes that were never uploaded are replaced. A rejection keeps the folder as it is. */
  readonly confirm: (unsent: readonly string[]) => Promise<unknown>;
}

export interface Downloaded extends Merged {
  /** Files that this system cannot store under their names. */
  readonly skippedFiles: readonly string[];
}

/**
 * Updates the local copy to the cloud's version completely or not at all. The caller must have the host role, and run only
 * one transfer of a world at a time.
 */
export function downloadWorld(world: SharedWorld, options: DownloadOptions): Promise<Downloaded> {
  const { serverId, folder, note, isSharedFile, cloudServerId } = world;
  const { signal, ownEvents, confirm, ...planOptions } = options;
  return withTransferEvents(world, 'download', { signal, ownEvents }, async (reportProgress) => {
    const list = async () => {
      await resolveInterruptedMerge(folder, note);
      if (!(await exists(folder))) return undefined;
      const world = await listWorld(folder, isSharedFile, { signal });
      const moved = await detectReplacedFiles(folder, note, world.files, signal);
      return { ...world, files: new Map([...world.files, ...moved]) };
    };
    const [cloud, listedWorld] = await Promise.all([fetchCloudWorld(cloudServerId), list()]);
    if (!hasFiles(cloud)) throw new FailureError('cloudEmpty');
    await makeFolder(folder, { evenReserved: true });
    const local = listedWorld ?? (await listWorld(folder, isSharedFile, { signal }));
    const lists = { cloud, local, note: await note.read(), isSharedFile };
    const plan = await runInSteps(downloadSteps(lists, planOptions));
    if (plan.hasWorldChanges) await confirm(plan.unsent);

    const total = plan.fetch.filter(({ isEmpty }) => !isEmpty).length;
    const onProgress = (done: number, archives: readonly ArchiveProgress[]) =>
      reportProgress(
        'downloading',
        done,
        total,
        Math.floor(FETCHED_SHARE * percentOf(total, done, archives)),
      );
    let ready = 0;
    const onReady = () => {
      ready += 1;
      const share = FETCHED_SHARE + (1 - FETCHED_SHARE) * (ready / plan.fetch.length);
      reportProgress('downloading', total, total, Math.min(99, Math.floor(100 * share)));
    };
    if (total > 0) onProgress(0, []);
    let resumeBackups = () => {};
    const merged = await mergeWorld({
      lists,
      options: planOptions,
      plan,
      note,
      signal,
      onReady,
      fetch: async (into) => {
        const contents = await fetchFiles({ cloudServerId, files: plan.fetch, into, signal, onProgress });
        resumeBackups = await pauseBackups(serverId, signal); // they would contain files of both versions
        return contents;
      },
    })
      .catch(withFullDriveName(folder))
      .finally(() => resumeBackups());
    // Another member's icon replaces the one that was chosen here.
    if (plan.fetch.some(({ path }) => path === 'server-icon.png')) {
      await updateServerInList(serverId, { icon: undefined });
    }
    await copyVersionToRecord(world);
    const downloaded = { ...merged, skippedFiles: plan.skippedFiles };
    await notifyOutcome(world, 'download', downloaded);
    return downloaded;
  });
}

const percentOf = (totalFiles: number, filesComplete: number, zipBatches: readonly ArchiveProgress[]) =>
  cloudTransferDownloadPercent({ totalFiles, filesComplete, zipBatches });
