import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { failureOf } from '#node/failure';
import { WallClock } from '#node/wall-clock';
import {
  afterAutoBackup,
  type BackupSchedule,
  backupIntervalMs,
  changeBackupSchedule,
  nextAutoBackup,
} from '#shared/rules/backup-schedule';
import type { ServerChange, StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { analyticsService } from '../../app/analytics';
import { getServerListSnapshot, isServerFolderLocked, onServerListChange, updateServerInList } from '../list';
import { showWarningInConsole } from '../live';
import type { Run } from '../running';
import { performBackup } from './archives';
import { sendBackups } from './subscriptions';

/** After a crash the world may be damaged, so automatic backups pause and do not replace good ones. */
const PAUSE_AFTER_CRASH_MS = 10 * 60_000;

/** Since when automatic backups are active, by server id; only for running servers. */
const activeSince = new Map<string, number>();
/** How soon a backup is repeated for which the drive was disconnected. */
const DRIVE_RETRY_MS = 10 * 60_000;

interface Attempt {
  readonly at: number;
  /** The next one follows after this time at the latest. */
  readonly retryMs?: number;
}

/** The last automatic backups or attempts, in case the record cannot be saved. */
const lastAttempts = new Map<string, Attempt>();
const underWay = new Set<string>();

const clock = new WallClock((now) => {
  let next = Number.POSITIVE_INFINITY;
  if (application.isQuiting) return next;
  for (const server of getServerListSnapshot()) {
    const planned = nextAutoBackup(server, now);
    if (planned === undefined || underWay.has(server.id)) continue;
    if (planned !== server.nextAutoBackup) {
      save(server.id, (current) => ({ nextAutoBackup: nextAutoBackup(current, Date.now()) }));
    }
    const due = Math.max(Date.parse(planned), earliestRepeat(server, now));
    if (due > now) next = Math.min(next, due);
    else if (activeSince.has(server.id) && !isServerFolderLocked(server.id)) void backUp(server, due);
  }
  return next;
});

function earliestRepeat(server: StoredServer, now: number): number {
  const last = lastAttempts.get(server.id);
  if (last === undefined || last.at > now) return 0;
  return last.at + Math.min(backupIntervalMs(server), last.retryMs ?? Number.POSITIVE_INFINITY);
}

const save = (serverId: string, change: (server: StoredServer) => ServerChange): Promise<void> =>
  updateServerInList(serverId, change).then(
    () => {},
    (error) => console.error('[BackupScheduler] Failed to save state into servers.json:', messageOf(error)),
  );

async function backUp(server: StoredServer, due: number): Promise<void> {
  const { id } = server;
  underWay.add(id);
  const attempt = await makeBackup(server, due <= (activeSince.get(id) ?? 0));
  if (attempt) {
    lastAttempts.set(id, attempt);
    await save(id, (current) => afterAutoBackup(current, attempt.at, attempt.retryMs));
  }
  underWay.delete(id);
  clock.wake();
  await sendBackups(id);
}

/** Returns undefined if the server stopped meanwhile; its next start repeats the backup. */
async function makeBackup(
  { id, name, maxBackupsToKeep }: StoredServer,
  isMissed: boolean,
): Promise<Attempt | undefined> {
  const why = { serverId: id, type: 'automatic', ...(isMissed ? { missed: true } : { scheduled: true }) };
  try {
    const { path, size, problem } = await performBackup(id, 'automatic', maxBackupsToKeep);
    if (problem) showWarningInConsole(id, problem);
    void analyticsService.track('backup_created', { ...why, path, size });
    return { at: Date.now() };
  } catch (error) {
    const detail = messageOf(error);
    console.error(`[BackupScheduler] Automatic backup failed for ${id}:`, detail);
    void analyticsService.track('backup_failed', { ...why, error: detail });
    if (!activeSince.has(id)) return undefined;
    showWarningInConsole(id, { code: 'autoBackupFailed', values: { server: name, detail } });
    const isDriveAway = ['folderMissing', 'folderSilent'].includes(failureOf(error).code);
    return { at: Date.now(), ...(isDriveAway && { retryMs: DRIVE_RETRY_MS }) };
  }
}

/** Starts planning automatic backups for all current and future servers. */
export function followBackupSchedules(): void {
  onServerListChange(clock.wake);
  clock.wake();
}

/** Makes the due backups of a running server, beginning with a missed one. */
export async function runDueBackups(
  run: Pick<Run, 'serverId' | 'record' | 'reason' | 'signal'>,
): Promise<void> {
  const { serverId, record, reason, signal } = run;
  if (reason === 'crash') {
    const until = new Date(Date.now() + PAUSE_AFTER_CRASH_MS).toISOString();
    void save(serverId, () => ({ autoBackupWaitsUntil: until }));
    await abortableSleep(PAUSE_AFTER_CRASH_MS, signal).catch(() => {});
  } else if (record.autoBackupWaitsUntil) {
    void save(serverId, () => ({ autoBackupWaitsUntil: null }));
  }
  if (signal.aborted) return;
  activeSince.set(serverId, Date.now());
  signal.addEventListener('abort', () => activeSince.delete(serverId), { once: true });
  clock.wake();
}

/** Returns the time of the next backup, or null if none is planned. */
export async function updateBackupSchedule(
  serverId: string,
  updates: BackupSchedule,
): Promise<string | null> {
  const isRunning = activeSince.has(serverId);
  const servers = await updateServerInList(serverId, (server) =>
    changeBackupSchedule(server, updates, { now: Date.now(), isRunning }),
  );
  return servers.find(({ id }) => id === serverId)?.nextAutoBackup ?? null;
}
