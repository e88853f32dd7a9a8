import { EventEmitter, once } from 'node:events';
import { abortableSleep, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import type { Failure } from '#shared/texts/failures';
import { formatStage, type Stage, stageOf } from '#shared/texts/stages';
import type { JobEvent } from '#shared/types/control/jobs';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { beginJob } from '../activity';
import { isServerRunning, serializeLifecycle } from '../game';
import { logDebug, logError } from '../log';
import { prepareServer } from './prepare-server';

/** A job that fills the server folder. Its events can be followed. */
export class PrepareJob {
  readonly stages: Stage[] = [];
  done = false;
  failure: Failure | undefined;
  error: string | undefined;
  readonly #news = new EventEmitter().setMaxListeners(0);

  report(stage: Stage): void {
    this.stages.push(stage);
    this.#news.emit('news');
  }

  finish(error?: unknown): void {
    if (error !== undefined) this.error = messageOf(error);
    this.failure = knownFailureOf(error);
    this.done = true;
    this.#news.emit('news');
  }

  /** Yields all events from the first stage to the end, as they happen. */
  async *follow(): AsyncGenerator<JobEvent> {
    for (let next = 0; ; next++) {
      while (next === this.stages.length && !this.done) await once(this.#news, 'news');
      const phrase = this.stages[next];
      if (phrase === undefined) break;
      yield { stage: formatStage(phrase), phrase };
    }
    yield this.error === undefined ? { done: true } : { error: this.error, failure: this.failure };
  }
}

/** How long the events of a finished job are kept for a reader. */
const KEPT_MS = 60 * 60 * 1000;
/** How long cancelled work may take to remove unfinished files. */
const CLEANUP_MS = 2000;

export class PrepareJobs {
  readonly #jobs = new Map<string, PrepareJob>();
  readonly #running = new Set<Promise<void>>();
  readonly #ending = new AbortController();

  find(jobId: string): PrepareJob | undefined {
    return this.#jobs.get(jobId);
  }

  forget(jobId: string): void {
    this.#jobs.delete(jobId);
  }

  /** Starts a job and returns its id at once. A "create" job also reports its beginning and its success as stages. */
  start(kind: 'prepare' | 'create', request: PrepareRequest): string {
    const name = `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
    const jobId = `${kind === 'create' ? 'create' : 'job'}-${name}`;
    const job = new PrepareJob();
    this.#jobs.set(jobId, job);
    logDebug(`[${kind}] job started jobId=${jobId} serverType=${request.serverType ?? 'unknown'}`);

    const work = async () => {
      if (kind === 'create') job.report(stageOf('beginningPreparation'));
      await this.#fillFolder(request, job);
      if (kind === 'create') job.report(stageOf('preparationComplete'));
    };
    const endJob = beginJob();
    const run = work()
      .then(
        () => {
          job.finish();
          logDebug(`[${kind}] job finished ok jobId=${jobId}`);
        },
        (error) => {
          job.finish(error);
          logError(`[${kind}] job failed jobId=${jobId} error=${messageOf(error)}`);
        },
      )
      .finally(() => {
        endJob();
        this.#running.delete(run);
        setTimeout(() => this.forget(jobId), KEPT_MS).unref();
      });
    this.#running.add(run);
    return jobId;
  }

  /** Runs one job at a time, and never during a start or while a game runs, because jobs replace the game's files. */
  #fillFolder(request: PrepareRequest, job: PrepareJob): Promise<void> {
    return serializeLifecycle(async () => {
      throwIfAborted(this.#ending.signal);
      if (isServerRunning()) throw new Error('Cannot update while server is running');
      await prepareServer(request, (stage) => job.report(stage), this.#ending.signal);
    });
  }

  /** Cancels all jobs and accepts no new ones. */
  async end(): Promise<void> {
    this.#ending.abort();
    await Promise.race([Promise.all(this.#running), abortableSleep(CLEANUP_MS)]);
  }
}
