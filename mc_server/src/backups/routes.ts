/*
 * Exposes backups over HTTP: listing, creating, checking, restoring and deleting archives, and
 * holding the world. At start-up it tries to finish a restore that was cut off, and keeps that
 * attempt as a promise which the settle route awaits before it tries again. Creating and restoring
 * are logged with their duration, and errors pass on to the caller. A restore is complete for the
 * host only after settle, which returns the restored content.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { FastifyInstance } from 'fastify';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { Failure } from '#shared/texts/failures';
import type { RestoreRequest } from '#shared/types/control/backups';
import { beginJob } from '../activity';
import { config } from '../configuration';
import { serializeLifecycle } from '../game';
import { logError } from '../log';
import { Refusal } from '../refusal';
import { done, route } from '../route';
import { findAwayWorld } from './away-folders';
import { createBackup, type FinishedBackup, runExclusively } from './create';
import { holdWorld, releaseWorld } from './hold';
import { endInterruptedRestore } from './linked-folders';
import { deleteBackupArchive, listBackupArchives } from './list';
import { cancelRestore, checkBackupArchive, restoreBackupArchive } from './restore';
import { completeRestore } from './restored-content';
import { trace } from './trace';
import { findWorldOutside } from './world';
import { watchWorldWrites } from './world-writes';

/** Fastify allows ten seconds for start-up hooks. */
const WAIT_FOR_RECOVERY_MS = 5_000;

export function registerBackupRoutes(app: FastifyInstance): void {
  // Registers listeners for the whole process, so these routes may be registered only once, before
  // the first game starts.
  watchWorldWrites();
  let recovery: Promise<void> | undefined;
  // An incomplete restore is finished first. If that takes long, requests are answered meanwhile, but no game starts.
  app.addHook('onReady', () => {
    recovery = recover();
    // The unreferenced timer does not keep the process alive. Losing the race does not stop the
    // recovery, which runs on.
    return Promise.race([recovery, sleep(WAIT_FOR_RECOVERY_MS, undefined, { ref: false })]);
  });

  route(app, 'GET /backups', async () => ({ backups: await listBackupArchives() }));
  route(app, 'POST /backups/list', async ({ body }) => ({
    backups: await listBackupArchives(body.backupsRoot),
  }));
  // The content is blanked for the log only; createBackup receives the whole body.
  route(app, 'POST /backups', ({ body }) =>
    withLogging('POST /backups', { ...body, content: undefined }, async () => {
      const finished = await createBackup(body);
      return { backup: finished.backup, problem: await problemOf(finished) };
    }),
  );
  route(app, 'POST /backups/check', async ({ body }) => {
    await checkBackupArchive({ ...body, backupPath: requirePath(body) });
    return done;
  });
  route(app, 'POST /backups/restore', ({ body }, reply) => {
    // The id is fixed before the close handler exists, so that a dropped connection cancels
    // exactly this restore, even if the host sent no id.
    const request = { ...body, restoreId: body.restoreId ?? randomUUID(), backupPath: requirePath(body) };
    // The host has ended. Its next run tells the user that nothing was restored.
    reply.raw.once('close', () => reply.raw.writableFinished || cancelRestore(request.restoreId));
    return withLogging('POST /backups/restore', body, async () => {
      await restoreBackupArchive(request);
      return done;
    });
  });
  route(app, 'POST /backups/settle', async () => {
    // This promise does not report a failed recovery, since recover() only logs it. The second
    // attempt below throws the error to the host, and completeRestore runs only if it succeeds.
    await recovery;
    await settleRestore();
    return { ...done, restored: await completeRestore() };
  });
  route(app, 'DELETE /backups/restore', ({ body: { restoreId } }) => {
    cancelRestore(String(restoreId));
    return done;
  });
  route(app, 'POST /backups/hold', holdWorld);
  route(app, 'DELETE /backups/hold', () => ({ wasStill: releaseWorld() }));
  route(app, 'DELETE /backups', async ({ body }) => {
    await deleteBackupArchive(requirePath(body), body.backupsRoot);
    return { success: true };
  });
}

/** A problem of a backup that the user must know about. */
async function problemOf({ backup, locked }: FinishedBackup): Promise<Failure | undefined> {
  // Only the first problem found is returned, so the order is a ranking. With a world outside the
  // folder and two locked files, the user hears of the world alone.
  const folder = await findWorldOutside(config().serverDir);
  if (folder) return { code: 'worldNotInBackup', values: { folder } };
  const away = await findAwayWorld(config().serverDir);
  if (away) return { code: 'worldDriveAway', values: { folder: away } };
  if (backup.isMixed) return { code: 'worldSavedMeanwhile', values: {} };
  return locked.length > 0 ? { code: 'filesNotInBackup', values: { files: locked.join(', ') } } : undefined;
}

function requirePath({ backupPath }: Partial<RestoreRequest>): string {
  if (typeof backupPath !== 'string' || backupPath === '') throw new Refusal(400, 'backupPath required');
  return backupPath;
}

/** Logs the start and the result of a request. */
async function withLogging<Answer>(
  request: string,
  body: object,
  answer: () => Promise<Answer>,
): Promise<Answer> {
  const begunAt = Date.now();
  trace(`${request} start`, body);
  try {
    const answered = await answer();
    trace(`${request} ok`, { ms: Date.now() - begunAt });
    return answered;
  } catch (error) {
    logError(`[Backup][mc_server] ${request} failed`, { ms: Date.now() - begunAt, err: messageOf(error) });
    throw error;
  }
}

async function settleRestore(): Promise<void> {
  const missing = await runExclusively(() =>
    serializeLifecycle(() => endInterruptedRestore(config().serverDir)),
  );
  // A result names the folder that is missing. Throwing makes the settle request fail, while
  // recover() logs it.
  if (missing) throw new FailureError('folderMissing', { folder: missing });
}

async function recover(): Promise<void> {
  // Begun before the first await and ended in the finally block, so a failed recovery cannot leave
  // the job open.
  const endJob = beginJob();
  try {
    await settleRestore();
  } catch (error) {
    logError('[Backup][mc_server][restore] an interrupted restore could not be finished:', error);
  } finally {
    endJob();
  }
}
