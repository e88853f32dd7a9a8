import { AbortError, Deadline, isAbort } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { gameRunningIn } from '#node/game-process';
import { computeDelayMs } from '#node/retry';
import { SerialQueue } from '#node/serial-queue';
import type { Failure } from '#shared/texts/failures';
import { waitForBackend } from '../backend';
import { detectReplacedFiles, resolveInterruptedMerge, type WorldNote } from '../world-files';
import { fetchCloudVersion, resolvePendingPost, type Uploaded } from '../world-transfer';
import {
  bringUpToDate,
  endWithNewestVersion,
  type HostedCopy,
  isCopyGone,
  isLost,
  type SetUp,
  type SyncOptions,
  type SyncParts,
  sendChanges,
} from './copy-sync';
import {
  checkServerIsHere,
  isDifferentWorld,
  isFirstUploadDue,
  isWorldLost,
  unsentChangesOf,
  unsentPlayOf,
} from './lost-world';
import {
  type Claim,
  type ClaimOptions,
  claimRole,
  confirmGranted,
  isMember,
  ROLE_TIMEOUT_MS,
  refusalOf,
  releaseRole,
  SILENT_MS,
} from './role';
import { TransferQueue } from './transfer-queue';
import { type HostingEvent, type HostingState, nextState } from './turns';
import { LATE_DELETION_MS } from './without-copy';

/** Delay of the last upload, so that a server that restarts keeps the host role and uploads nothing in between. */
const LAST_UPLOAD_DELAY_MS = 4000;
/** Other members cannot host until the upload succeeds. */
const RETRY = { initialDelayMs: 15_000, maxDelayMs: 5 * 60_000, backoffStrategy: 'exponential' } as const;

interface HostedWorldParts extends SyncParts {
  /** Returns the current copy, or undefined when the server was removed or is no longer shared. */
  readonly find: () => Promise<HostedCopy | undefined>;
  /** Whether changes are uploaded when the game has ended. */
  readonly sendsAtEnd: (cloudServerId: string) => boolean;
  /** Called when another computer has become the host: changes made here would be lost. */
  readonly stopGame: () => Promise<unknown>;
  /**
   * Called once with a reason when other members must wait although no game runs here, and without a reason when they
   * can host again.
   */
  readonly onWait?: (why?: Failure) => unknown;
  /** Called when the last upload is scheduled. The returned function is called when it has ended or is not needed. */
  readonly onLastUploadDue?: () => () => void;
  readonly lastUploadDelayMs?: number;
}

type WaitReason = 'sharedPlayWaits' | 'hostRoleWaits' | 'restoreWaits';

/** "send" only changes the cloud. "replace" changes files of the local copy. */
type TaskKind = 'send' | 'replace';

interface HostTask {
  /** The host's current activity, which other members see. */
  readonly action: string;
  /** Distinguishes tasks with the same action. */
  readonly about?: string;
  readonly kind: TaskKind;
}

const UPLOADS = new Set(['upload', 'last upload']);

const isDeletionUnanswered = ({ endAskedAt = 0 }: WorldNote): boolean =>
  Math.abs(Date.now() - endAskedAt) < LATE_DELETION_MS;

/** Used when a game may start without an answer from the backend. */
const SHORT_ROLE_TIMEOUT_MS = 2000;
/** Most last uploads finish in this time. The work fails with a message if a transfer takes longer. */
const FOLDER_WORK_TIMEOUT_MS = 20_000;

/**
 * Manages hosting for one shared world on this computer. All transfers and all changes of the host role go through
 * this class.
 */
export class HostedWorld {
  readonly #transfers = new TransferQueue();
  /** Runs all changes of the host role one after another. */
  readonly #roles = new SerialQueue();
  #state: HostingState = 'idle';
  /** Counts game starts: an upload that began before the latest start does not contain the changes of that game. */
  #startCount = 0;
  #timer: NodeJS.Timeout | undefined;
  #areRetriesPaused = false;
  #finishing: Promise<void> | undefined;
  /** Aborted while a start waits for earlier transfers. */
  #startWaits = new AbortController();
  /** Why other members still cannot host after the game has ended, and the number of failed attempts. */
  #waitReason: WaitReason | undefined;
  #failures = 0;
  /** Set while the last upload is scheduled or running. */
  #endUploadNotice: (() => void) | undefined;
  /** Number of callers that are blocked until a transfer ends. */
  #urgentCalls = 0;
  #folderWorks = 0;
  /** The host role was requested, but the backend has never confirmed it. */
  #isRoleUncertain = false;
  #isExiting = false;

  constructor(private readonly parts: HostedWorldParts) {}

  get state(): HostingState {
    return this.#state;
  }

  get isBusy(): boolean {
    return this.#transfers.isBusy || this.#finishing !== undefined;
  }

  /** Whether the upload after the game has failed and will be tried again. */
  get uploadWaits(): boolean {
    return this.#state === 'finishing' && this.#waitReason === 'sharedPlayWaits';
  }

  /** Whether the last upload after a game is scheduled or running. */
  get isEnding(): boolean {
    return this.#endUploadNotice !== undefined;
  }

  /**
   * Runs work that the user waits for. Meanwhile a stalled upload fails early; otherwise it keeps trying, because a
   * new upload would have to send all files again.
   */
  async runUrgently<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#urgentCalls += 1;
    try {
      return await work();
    } finally {
      this.#urgentCalls -= 1;
    }
  }

  /**
   * Runs work on the whole folder while no transfer reads or writes it. Throws when a running transfer takes too
   * long.
   */
  async betweenTransfers<Result>(work: () => Promise<Result>): Promise<Result> {
    const wait = new Deadline();
    wait.setLimit(FOLDER_WORK_TIMEOUT_MS);
    const begin = () => {
      wait.end();
      return work();
    };
    this.#folderWorks += 1;
    try {
      return await this.runUrgently(() =>
        this.#transfers.run(`folder work ${this.#folderWorks}`, begin, wait.signal),
      );
    } catch (error) {
      throw wait.hasTimedOut ? new FailureError('sharedWorldOnItsWay') : error;
    } finally {
      wait.end();
      // The release of the host role may have been waiting for this work.
      if (this.#state === 'finishing')
        this.#scheduleFinish(this.parts.lastUploadDelayMs ?? LAST_UPLOAD_DELAY_MS);
    }
  }

  /**
   * Restores a local backup while no game runs. Uploads the latest changes first; the next upload saves the cloud
   * version that it replaces as a backup.
   */
  async restoreLocally<Result>(work: () => Promise<Result>): Promise<Result> {
    await this.runUrgently(() => this.finishHosting());
    return this.betweenTransfers(async () => {
      await this.#updateNote({ isRestored: true });
      const result = await work();
      await this.#updateNote({ isChosen: true }); // the next start does not ask which world to use
      return result;
    });
  }

  /** Called when the backend can be reached again. */
  retryNow(): void {
    if (this.#state === 'finishing' && this.#waitReason) void this.#finish();
  }

  /**
   * Claims the host role and updates the local copy. Throws when no game may start. The caller must call
   * `stopHosting` afterwards, also after a failure.
   */
  async prepareToHost(options: SyncOptions): Promise<void> {
    const { signal, choice } = options;
    const start = ++this.#startCount;
    this.#transition('start');
    const world = await this.#currentCopy();
    await resolveInterruptedMerge(world.folder, world.note);
    if (choice !== 'cloud' && !options.setUp) await checkServerIsHere(world);
    const { role } = await world.note.read();
    const isCertain = role === 'ready' && !choice && !options.setUp && !(await isDifferentWorld(world));
    let claimedAt = Date.now();
    const timeoutMs = isCertain ? SHORT_ROLE_TIMEOUT_MS : undefined;
    const claim = await this.#claim('hosting', { signal, timeoutMs });
    if (claim.outcome === 'refused') throw refusalOf(claim);
    // A download that the user started just before may have changed the note.
    const isReady = isCertain && (await world.note.read()).role === 'ready';
    // This computer never released the role, so no other member can have played.
    if (claim.outcome === 'unknown' && !isReady) throw claim.error;
    // An upload that is already running checks by itself whether another member has played.
    const canSkipComparison = isReady && (claim.outcome === 'unknown' || this.#transfers.isBusy);
    if (!canSkipComparison) {
      const update = async (transferSignal: AbortSignal) => {
        await bringUpToDate(world, this.parts, { ...options, signal: transferSignal });
        // If this computer was asleep that long, another one may have taken the role and played.
        while (Math.abs(Date.now() - claimedAt) >= SILENT_MS) {
          claimedAt = Date.now();
          await this.#holdRole('hosting', transferSignal);
          await bringUpToDate(world, this.parts, { signal: transferSignal, onFetch: options.onFetch });
        }
      };
      this.#startWaits.abort();
      await this.runUrgently(() => this.#transfers.run(`start ${start}`, update, signal)).finally(() => {
        if (start === this.#startCount) this.#startWaits = new AbortController();
      });
    }
    await this.#roles.run(async () => {
      // The start may have been cancelled, and the host role is being released.
      if (this.#state !== 'preparing' || start !== this.#startCount) throw new AbortError();
      await this.#markReady();
      this.#transition('prepared');
    });
  }

  /**
   * Takes over a game that was already running when the application started or the world was shared. The game is
   * stopped if this computer does not have the host role, except before the first upload, when no other member can
   * play.
   */
  async adoptRunningGame(): Promise<void> {
    this.#startCount += 1;
    this.#transition('start');
    const world = await this.#currentCopy();
    const noted = await world.note.read();
    const isFirst = isFirstUploadDue(noted);
    const claim = await this.#claim('hosting');
    if (claim.outcome === 'granted' && isFirst) await this.#markReady();
    this.#transition('prepared');
    const isRefused = claim.outcome === 'refused' && (claim.isGone || !isFirst);
    if (isRefused || !(noted.role === 'ready' || isFirst)) this.#transition('lost');
  }

  /**
   * Stops the game when another computer is the host or has uploaded a newer version. Without an answer the game
   * continues.
   */
  async checkRole(): Promise<void> {
    const claim = await this.#claim('hosting');
    if (claim.outcome === 'refused') this.#transition(await this.#eventOf(refusalOf(claim)));
    if (claim.outcome !== 'granted') return;
    await this.#transfers.run('comparison', async () => {
      const { cloudServerId, note } = await this.#currentCopy();
      const { version, post } = await note.read();
      if (!post && (await fetchCloudVersion(cloudServerId)) !== version) this.#transition('lost');
    });
  }

  /** Called when the game has ended. The host role is released after the last upload. */
  stopHosting(): void {
    this.#areRetriesPaused = false;
    this.#transition('stopped');
  }

  /** Releases a host role that the backend granted late, after this computer had stopped waiting for it. */
  async releaseStaleRole(): Promise<void> {
    if (this.#state !== 'idle' || this.isBusy) return;
    await this.#roles.run(async () => {
      const { role } = await (await this.#currentCopy()).note.read();
      if (this.#state === 'idle' && !role) await this.#updateNote({ role: 'claimed' });
    });
    if (this.#state === 'idle') this.stopHosting();
  }

  /** Cancels transfers and stops retrying after the user has signed out. `stopHosting` resumes the work. */
  async pauseRetries(): Promise<void> {
    this.#areRetriesPaused = true;
    clearTimeout(this.#timer);
    await this.#transfers.cancelAll();
    this.#closeUploadNotice();
  }

  /** Uploads without the usual delay. Resolves when the host role is released, or when it has to be kept for now. */
  async finishHosting(): Promise<void> {
    if (this.#state === 'finishing') await this.#finish();
  }

  /**
   * Like `finishHosting`, before the application exits or the user signs out. Releases the host role even if a
   * deletion is unanswered, because the other members could otherwise never host again.
   */
  async finishBeforeExit(): Promise<void> {
    this.#isExiting = true;
    try {
      await this.finishHosting();
    } finally {
      this.#isExiting = false;
    }
  }

  /**
   * Uploads the latest changes and releases the host role before the copy is deleted or the user leaves the group.
   * Throws when the upload fails. If other members have played on or the membership has ended, only a copy that stays
   * on this computer may keep unsent changes. `world`: the copy at the time of the request.
   */
  async handOver(world: HostedCopy, { staysHere }: { readonly staysHere: boolean }): Promise<void> {
    if (await isWorldLost(world).catch(isCopyGone)) return;
    // The cloud may still delete the world, and this would be the last copy.
    if (!staysHere && isDeletionUnanswered(await world.note.read()))
      throw new FailureError('unlinkUnanswered');
    try {
      await this.#sendLastPlay().catch(async (error) => {
        // Other failures are settled by the comparison below.
        if ((await this.#eventOf(error)) === 'failed') throw error;
      });
      await detectReplacedFiles(world.folder, world.note);
      const unsent = await unsentChangesOf(world);
      if (unsent === 'play') await this.upload();
      if (unsent === 'settings') {
        await this.upload().catch((error) =>
          console.warn('[Shared worlds] Some settings were not uploaded:', messageOf(error)),
        );
      }
      if (unsent === 'other world') throw new FailureError('sharedWorldMovedOn');
    } catch (error) {
      const problem = isCopyGone(error) ? undefined : await problemOf(world, error, staysHere);
      if (problem) throw problem;
    }
    await this.finishHosting();
  }

  /**
   * Uploads the world for the first time while the game runs, and retries until that succeeds, because no other
   * member can play before.
   */
  async uploadFirst(): Promise<void> {
    const start = this.#startCount;
    const isWanted = () => start === this.#startCount && this.#state === 'hosting';
    for (let attempt = 1; isWanted() && (await this.#isFirstUploadDue()); attempt++) {
      try {
        await this.upload();
        if (attempt > 1) this.parts.onWait?.();
      } catch (error) {
        console.error('[Shared worlds] The first upload failed and will be retried:', messageOf(error));
        // The user needs no message about an upload that was cancelled.
        if (attempt === 1 && !isAbort(error)) {
          this.parts.onWait?.({ code: 'sharedPlayWaits', values: { detail: messageOf(error) } });
        }
        await waitForBackend(computeDelayMs(attempt, RETRY));
      }
    }
  }

  async #isFirstUploadDue(): Promise<boolean> {
    return isFirstUploadDue((await (await this.parts.find())?.note.read()) ?? {});
  }

  /** Before the first upload, another member loses the host role again at once, so this is a temporary failure. */
  async #eventOf(error: unknown): Promise<HostingEvent> {
    if (isCopyGone(error)) return 'sent';
    if (!isLost(error)) return 'failed';
    const isElsewhere = knownFailureOf(error)?.code === 'hostedElsewhere';
    const isTemporary = isElsewhere && (await this.#isFirstUploadDue().catch(() => false));
    return isTemporary ? 'failed' : 'lost';
  }

  /** Uploads local changes. If no game runs, the host role is claimed only for the upload. */
  async upload(): Promise<Uploaded> {
    try {
      const { uploaded, start } = await this.#transfers.run('upload', async (signal) => {
        const isAtRest = this.#state === 'idle' || this.#state === 'finishing';
        return { start: isAtRest && this.#startCount, uploaded: await this.#upload(signal) };
      });
      if (start === this.#startCount) this.#transition('sent');
      return uploaded;
    } catch (error) {
      // The release of the host role may have been waiting for this upload.
      this.#transition(await this.#eventOf(error));
      throw error;
    }
  }

  async #upload(signal: AbortSignal): Promise<Uploaded> {
    const world = await this.#holdRole('uploading', signal);
    return sendChanges(world, {
      signal,
      isOwner: this.parts.isOwner,
      isHosting: () => this.#state === 'hosting',
      onNewest: () => this.#markReady(), // a new start does not have to wait for this upload
      startWaits: this.#startWaits.signal,
      confirmRole: (requestSignal) => this.#holdRole('uploading', requestSignal),
      shouldGiveUp: (why) => {
        this.#notifyWait('sharedPlayWaits', why);
        return this.#urgentCalls > 0;
      },
    });
  }

  /**
   * Runs a task as the host while no other transfer runs. A "replace" task is refused while a game runs or starts.
   * `confirmRole` throws when another computer has become the host.
   */
  async asHost<Result>(
    { action, about = '', kind }: HostTask,
    work: (copy: HostedCopy, signal: AbortSignal, confirmRole: () => Promise<unknown>) => Promise<Result>,
  ): Promise<Result> {
    try {
      return await this.runUrgently(() =>
        this.#transfers.run(`${action} ${about}`, async (signal) => {
          const world = await this.#holdRole(action, signal, kind);
          await resolveInterruptedMerge(world.folder, world.note);
          await resolvePendingPost(world, signal);
          return work(world, signal, () => this.#holdRole(action, signal));
        }),
      );
    } finally {
      if (this.#state === 'idle' || this.#state === 'finishing') {
        this.#transition('stopped');
        void this.#finish();
      }
    }
  }

  /** Replaces the local copy with the cloud version. Files with unsent changes are set aside. */
  async download(setUp?: SetUp): Promise<void> {
    await this.asHost({ action: 'downloading', kind: 'replace' }, (world, signal) =>
      bringUpToDate(world, this.parts, { signal, choice: 'cloud', setUp }),
    );
  }

  /**
   * Downloads the newest version, then calls `end`, which deletes the world from the cloud, while no member can play.
   * `end` calls `confirm` before each further attempt; `confirm` throws when this copy is no longer the newest
   * version. `setUp`: for a copy that has no files yet.
   */
  async disband(end: (confirm: () => Promise<void>) => Promise<void>, setUp?: SetUp): Promise<void> {
    clearTimeout(this.#timer);
    // Uploads can be cancelled because their files are on this computer. Other transfers, such as a restore, finish
    // first.
    this.#transfers.cancel((name) => UPLOADS.has(name));
    const work = { action: 'downloading', about: 'the last version', kind: 'send' } as const;
    await this.asHost(work, (world, signal, confirmRole) => {
      const confirmReplace = () => this.#holdRole('downloading', signal, 'replace');
      return endWithNewestVersion(world, this.parts, end, { signal, setUp, confirmRole, confirmReplace });
    });
  }

  /** Claims or confirms the host role. Throws when this computer cannot get it. */
  async #holdRole(action: string, signal: AbortSignal, kind: TaskKind = 'send'): Promise<HostedCopy> {
    const claim = await this.#claim(this.#state === 'hosting' ? 'hosting' : action, { signal }, kind);
    confirmGranted(claim);
    return this.#currentCopy();
  }

  /**
   * The role is noted before the request, so that it is released even if the answer is lost or the application
   * crashes.
   */
  #claim(action: string, options?: ClaimOptions, kind: TaskKind = 'send'): Promise<Claim> {
    this.#areRetriesPaused = false;
    return this.#roles.run(async () => {
      const copy = await this.#currentCopy();
      if (kind === 'replace' && (this.#state === 'preparing' || this.#state === 'hosting')) {
        throw new FailureError('sharedWorldInUse');
      }
      const { role } = await copy.note.read();
      if (!role) await this.#updateNote({ role: 'claimed' });
      const claim = await claimRole(copy, action, options);
      const isUnknown = claim.outcome === 'unknown';
      const wasNeverAsked = isUnknown && !claim.isAsked && !role;
      if (claim.outcome === 'refused' || wasNeverAsked) await this.#updateNote({ role: undefined });
      this.#isRoleUncertain = isUnknown && (!role || this.#isRoleUncertain);
      // Only now: until files are replaced, the latest changes still have to be uploaded.
      if (claim.outcome === 'granted' && kind === 'replace') await this.#updateNote({ role: 'claimed' });
      return claim;
    });
  }

  async #currentCopy(): Promise<HostedCopy> {
    const world = await this.parts.find();
    if (!world) throw new FailureError('notSharedWithYou');
    return world;
  }

  async #updateNote(change: Partial<WorldNote>): Promise<void> {
    const { note } = await this.#currentCopy();
    await note.update((stored) => ({ ...stored, ...change }));
  }

  /** Throws when this computer has lost the host role in the meantime. */
  async #markReady(): Promise<void> {
    const { note } = await this.#currentCopy();
    const { role } = await note.update((stored) => (stored.role ? { ...stored, role: 'ready' } : stored));
    if (!role) throw new FailureError('hostedElsewhere');
  }

  #transition(event: HostingEvent): void {
    const [state, action] = nextState(this.#state, event);
    this.#state = state;
    if (state !== 'finishing') {
      clearTimeout(this.#timer);
      this.#waitReason = undefined;
      this.#failures = 0;
    }
    if (state !== 'finishing' || action === 'upload') this.#closeUploadNotice();
    if (action === 'upload') {
      this.#endUploadNotice = this.parts.onLastUploadDue?.();
      this.#scheduleFinish(this.parts.lastUploadDelayMs ?? LAST_UPLOAD_DELAY_MS);
    }
    if (action === 'retry') this.#scheduleFinish(computeDelayMs(Math.max(1, this.#failures), RETRY));
    if (action === 'release') void this.#release();
    if (action === 'stop game') {
      this.parts
        .stopGame()
        .catch((error) => console.error('[Shared worlds] The game was not stopped:', messageOf(error)));
    }
  }

  #closeUploadNotice(): void {
    this.#endUploadNotice?.();
    this.#endUploadNotice = undefined;
  }

  #scheduleFinish(ms: number): void {
    clearTimeout(this.#timer);
    if (this.#areRetriesPaused) return;
    this.#timer = setTimeout(() => void this.#finish(), ms).unref();
  }

  /** Uploads the remaining changes and releases the host role. Never throws; failed steps are retried later. */
  #finish(): Promise<void> {
    clearTimeout(this.#timer);
    const start = this.#startCount;
    this.#finishing ??= this.#sendLastPlay()
      .then(
        (): HostingEvent => 'sent',
        async (error): Promise<HostingEvent> => {
          if (!isAbort(error))
            console.error('[Shared worlds] The last upload failed and will be retried:', messageOf(error));
          const event = await this.#eventOf(error);
          if (event === 'failed' && start === this.#startCount) this.#recordFailure('sharedPlayWaits', error);
          return event;
        },
      )
      .then(async (event) => {
        this.#finishing = undefined;
        this.#closeUploadNotice();
        if (start === this.#startCount || event === 'lost') this.#transition(event);
        else if (this.#state === 'finishing') this.#transition('stopped');
        await this.#roles.idle();
      });
    return this.#finishing;
  }

  #recordFailure(code: WaitReason, error: unknown): void {
    if (isAbort(error) || this.#state !== 'finishing') return;
    this.#failures += 1;
    this.#notifyWait(code, error);
  }

  #notifyWait(code: WaitReason, error: unknown): void {
    if (this.#state !== 'finishing') return;
    const known = knownFailureOf(error);
    const failure = known?.code === 'restoreWaits' ? known : { code, values: { detail: messageOf(error) } };
    if (this.#waitReason === failure.code) return;
    this.#waitReason = failure.code;
    // If the role was never confirmed, the computer was probably offline and other members are not blocked.
    if (!(this.#isRoleUncertain && code === 'hostRoleWaits')) this.parts.onWait?.(failure);
  }

  async #sendLastPlay(): Promise<void> {
    const world = await this.parts.find();
    if (!world) return;
    // A game from an earlier run of the application may still save.
    if (await gameRunningIn(world.folder)) throw new Error(`A game still runs in ${world.folder}`);
    const noted = await world.note.read();
    const { role, post, restore } = noted;
    if (isFirstUploadDue(noted) || (role === 'ready' && this.parts.sendsAtEnd(world.cloudServerId))) {
      await this.#transfers.run('last upload', (signal) => this.#upload(signal));
    } else if (role && (post || restore)) {
      await this.#transfers.run('last answer', async (signal) =>
        resolvePendingPost(await this.#holdRole('uploading', signal), signal),
      );
    }
  }

  /** Queued with the claims, so that a start either keeps the role or claims it again. */
  #release(): Promise<void> {
    return this.#roles.run(async () => {
      // The running transfer calls this again when it ends.
      if (this.#state !== 'finishing' || this.#transfers.isBusy) return;
      try {
        const world = await this.parts.find();
        const noted = (await world?.note.read()) ?? {};
        if (world && noted.role) {
          if (isDeletionUnanswered(noted) && !this.#isExiting) throw new FailureError('unlinkUnanswered');
          // Noted before the request, because "ready" lets a game start without an answer.
          await this.#updateNote({ role: 'claimed' });
          await releaseRole(world, { timeoutMs: ROLE_TIMEOUT_MS });
          await this.#updateNote({ role: undefined });
        }
        if (this.#waitReason) this.parts.onWait?.();
        this.#transition('released');
      } catch (error) {
        console.error(
          '[Shared worlds] The host role was not released and will be retried:',
          messageOf(error),
        );
        this.#recordFailure('hostRoleWaits', error);
        this.#transition('failed');
      }
    });
  }
}

/** Returns why the copy or the membership must be kept, or undefined if it can go. */
async function problemOf(
  world: HostedCopy,
  cause: unknown,
  staysHere: boolean,
): Promise<FailureError | undefined> {
  const code = knownFailureOf(cause)?.code;
  const detail = messageOf(cause);
  // The backend has several errors for a removed member, so the membership is checked directly.
  const isStillMember = () => isMember(world, AbortSignal.timeout(ROLE_TIMEOUT_MS)).catch(() => true);
  const isMembershipOver = code === 'notSharedWithYou' || (!isLost(cause) && !(await isStillMember()));
  if (staysHere) {
    // Without a noted version, the application cannot tell whether other members have continued from the changes made
    // here.
    const isUnknown = code === 'sharedWorldMovedOn' && (await world.note.read()).version === undefined;
    if (isMembershipOver || (isLost(cause) && !isUnknown)) return undefined;
    const why = isUnknown ? new FailureError('unsentPlayHere').message : detail;
    return new FailureError('lastPlayStaysHere', { detail: why }, { cause });
  }
  if (isMembershipOver) {
    const isUnsent = await unsentPlayOf(world).catch(() => true);
    return isUnsent ? new FailureError('notSharedWithYou', {}, { cause }) : undefined;
  }
  if (code === 'sharedWorldMovedOn') return new FailureError('unsentPlayHere', {}, { cause });
  return new FailureError('lastPlayNotSent', { detail }, { cause });
}
