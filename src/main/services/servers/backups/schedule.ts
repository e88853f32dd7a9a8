import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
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
import { getServerListSnapshot, isServerFolderHeld, onServerListChange, updateServerInList } from '../list';
import { warnInConsole } from '../live';
import type { Run } from '../running';
import { performBackup } from './archives';
import { tellBackups } from './subscriptions';

/** A world that has just brought its server down may be damaged, and must not push out the good backups. */
const PROBATION_MS = 10 * 60_000;

/** The servers whose backups are made when they are due, and since when. */
const running = new Map<string, number>();
/** When a backup was last made or tried by itself. Counts where the record cannot be written. */
const lastTries = new Map<string, number>();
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
    else if (running.has(server.id) && !isServerFolderHeld(server.id)) void backUp(server, due);
  }
  return next;
});

function earliestRepeat(server: StoredServer, now: number): number {
  const last = lastTries.get(server.id);
  return last === undefined || last > now ? 0 : last + backupIntervalMs(server);
}

const save = (serverId: string, change: (server: StoredServer) => ServerChange): Promise<void> =>
  updateServerInList(serverId, change).then(
    () => {},
    (error) => console.error('[BackupScheduler] Failed to save state into servers.json:', messageOf(error)),
  );

async function backUp(server: StoredServer, due: number): Promise<void> {
  const { id } = server;
  underWay.add(id);
  const isDone = await makeBackup(server, due <= (running.get(id) ?? 0));
  if (isDone) {
    lastTries.set(id, Date.now());
    await save(id, (current) => afterAutoBackup(current, Date.now()));
  }
  underWay.delete(id);
  clock.wake();
  await tellBackups(id);
}

/** Returns false when the server went down meanwhile: its next start makes up for it. */
async function makeBackup({ id, name, maxBackupsToKeep }: StoredServer, isMissed: boolean): Promise<boolean> {
  const why = { serverId: id, type: 'automatic', ...(isMissed ? { missed: true } : { scheduled: true }) };
  try {
    const { path, size, problem } = await performBackup(id, 'automatic', maxBackupsToKeep);
    if (problem) warnInConsole(id, problem);
    void analyticsService.track('backup_created', { ...why, path, size });
    return true;
  } catch (error) {
    const detail = messageOf(error);
    console.error(`[BackupScheduler] Automatic backup failed for ${id}:`, detail);
    void analyticsService.track('backup_failed', { ...why, error: detail });
    if (!running.has(id)) return false;
    warnInConsole(id, { code: 'autoBackupFailed', values: { server: name, detail } });
    return true;
  }
}

/** From now on, plans are kept for all servers with a schedule, also for those that come onto the list later. */
export function followBackupSchedules(): void {
  onServerListChange(clock.wake);
  clock.wake();
}

/** While a server runs, its backups are made when they are due; one that it has missed is made at once. */
export async function keepBackingUp(
  run: Pick<Run, 'serverId' | 'record' | 'reason' | 'signal'>,
): Promise<void> {
  const { serverId, record, reason, signal } = run;
  if (reason === 'crash') {
    const until = new Date(Date.now() + PROBATION_MS).toISOString();
    void save(serverId, () => ({ autoBackupWaitsUntil: until }));
    await abortableSleep(PROBATION_MS, signal).catch(() => {});
  } else if (record.autoBackupWaitsUntil) {
    void save(serverId, () => ({ autoBackupWaitsUntil: null }));
  }
  if (signal.aborted) return;
  running.set(serverId, Date.now());
  signal.addEventListener('abort', () => running.delete(serverId), { once: true });
  clock.wake();
}

/** Answers when the next backup is due; null when none is planned. */
export async function updateBackupSchedule(
  serverId: string,
  updates: BackupSchedule,
): Promise<string | null> {
  const isRunning = running.has(serverId);
  const servers = await updateServerInList(serverId, (server) =>
    changeBackupSchedule(server, updates, { now: Date.now(), isRunning }),
  );
  return servers.find(({ id }) => id === serverId)?.nextAutoBackup ?? null;
}
