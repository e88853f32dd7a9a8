import { AbortError, isAbort } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { folderState } from '#node/folders/folder-state';
import { gameRunningIn } from '#node/game-process';
import type { Failure } from '#shared/texts/failures';
import { resolveInterruptedMerge } from '../world-files';
import type { Uploaded } from '../world-transfer';
import {
  bringUpToDate,
  type HostedCopy,
  isCopyGone,
  isCopyMissing,
  isCopyReplaced,
  isHostingLost,
  type SyncOptions,
} from './copy-sync';
import { HostRole } from './host-role';
import { type HostTask, HostTransfers, type TaskWork } from './host-transfers';
import { type HostingEvent, type HostingState, nextState } from './hosting-state';
import { LastUpload, type LastUploadOptions } from './last-upload';
import { checkServerIsHere, checkWorldIsShareable, isDifferentWorld, worldReturn } from './lost-world';
import { isDeletionUnanswered, isFirstUploadDue } from './note-rules';
import { refusalOf } from './role-requests';
import { WaitNotice, type WaitReason } from './wait-notice';

interface HostedWorldParts extends LastUploadOptions {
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
}

/** Used when a game may start without an answer from the backend. */
const SHORT_ROLE_TIMEOUT_MS = 2000;

/** Hosting of one shared world on this computer: its state, and what each event leads to. */
export class HostedWorld {
  #state: HostingState = 'idle';
  /** An upload that began before the latest start does not contain the changes of that game. */
  #startCount = 0;
  readonly #role = new HostRole(this);
  readonly #transfers = new HostTransfers(this.#role, this, (why) =>
    this.#reportWait('sharedPlayWaits', why),
  );
  readonly #lastUpload: LastUpload;
  readonly #wait: WaitNotice;
  #finishing: Promise<void> | undefined;
  #isExiting = false;
  /** Whether everything was uploaded when the current start began. */
  #wasUploaded = false;
  /** The last start ended before its game ran, so there is nothing to upload. */
  #isUnplayed = false;

  constructor(private readonly parts: HostedWorldParts) {
    this.#lastUpload = new LastUpload(() => this.#finish(), parts);
    this.#wait = new WaitNotice(parts.onWait);
  }

  get state(): HostingState {
    return this.#state;
  }

  get startCount(): number {
    return this.#startCount;
  }

  get isBusy(): boolean {
    return this.#transfers.isBusy || this.#finishing !== undefined;
  }

  /** Whether the upload after the game has failed and will be tried again. */
  get uploadWaits(): boolean {
    return this.#wait.reason === 'sharedPlayWaits';
  }

  /** Whether the last upload after a game is scheduled or running. */
  get isEnding(): boolean {
    return this.#lastUpload.isAnnounced;
  }

  /** Whether something must be uploaded after the game. */
  async isLastUploadDue(): Promise<boolean> {
    const copy = await this.parts.find();
    const noted = (await copy?.note.read()) ?? {};
    if (isFirstUploadDue(noted)) return true;
    if (this.#isUnplayed) return false;
    return copy !== undefined && noted.role === 'ready' && this.parts.sendsAtEnd(copy.cloudServerId);
  }

  /** Throws when the server was removed or is no longer shared. */
  async currentCopy(): Promise<HostedCopy> {
    const copy = await this.parts.find();
    if (!copy) throw new FailureError('notSharedWithYou');
    return copy;
  }

  /**
   * Runs work that the user waits for. Meanwhile a stalled upload fails early; otherwise it keeps trying, because a
   * new upload would have to send all files again.
   */
  runUrgently<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#transfers.runUrgently(work);
  }

  /**
   * Runs work on the whole folder while no transfer reads or writes it. Throws when a running transfer takes too
   * long.
   */
  async betweenTransfers<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      return await this.#transfers.runBetween(work);
    } finally {
      this.#continueFinishing();
    }
  }

  /**
   * Claims the host role and updates the local copy. Throws when no game may start. The caller must call
   * `stopHosting` afterwards, also after a failure.
   */
  async prepareToHost(options: SyncOptions): Promise<void> {
    const { signal, choice, setUp } = options;
    const start = ++this.#startCount;
    this.#isUnplayed = false;
    this.#wasUploaded = false;
    this.#transition('start');
    const copy = await this.currentCopy();
    await resolveInterruptedMerge(copy.folder, copy.note);
    if (choice !== 'cloud' && !setUp) await checkServerIsHere(copy);
    await checkWorldIsShareable(copy);
    const { role, isPlayed } = await copy.note.read();
    this.#wasUploaded = !role && !isPlayed;
    const isCertain = role === 'ready' && !choice && !setUp && !(await isDifferentWorld(copy));
    const claimedAt = Date.now();
    const timeoutMs = isCertain ? SHORT_ROLE_TIMEOUT_MS : undefined;
    const claim = await this.#role.claim('hosting', { signal, timeoutMs });
    if (claim.outcome === 'refused') throw refusalOf(claim);
    // A download that the user started just before may have changed the note.
    const isReady = isCertain && (await copy.note.read()).role === 'ready';
    // This computer never released the role, so no other member can have played.
    if (claim.outcome === 'unknown' && !isReady) throw claim.error;
    // An upload that is already running checks by itself whether another member has played.
    const canSkipComparison = isReady && (claim.outcome === 'unknown' || this.#transfers.isBusy);
    if (!canSkipComparison) await this.#transfers.prepareStart(options, claimedAt);
    await copy.checkWorldName?.(choice);
    await this.#role.changes.run(async () => {
      // The start may have been cancelled, and the host role is being released.
      if (this.#state !== 'preparing' || start !== this.#startCount) throw new AbortError();
      await this.#role.markReady({ isPlayed: true });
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
    const noted = await (await this.currentCopy()).note.read();
    const isFirst = isFirstUploadDue(noted);
    const claim = await this.#role.claim('hosting');
    if (claim.outcome === 'granted' && isFirst) await this.#role.markReady({ isPlayed: true });
    this.#transition('prepared');
    const isRefused = claim.outcome === 'refused' && (claim.isGone || !isFirst);
    if (isRefused || !(noted.role === 'ready' || isFirst)) this.#transition('lost');
  }

  /**
   * Stops the game when another computer is the host or has uploaded a newer version. Without an answer the game
   * continues.
   */
  async checkRole(): Promise<void> {
    const claim = await this.#role.claim('hosting');
    if (claim.outcome === 'refused') this.#transition(await this.#eventOf(refusalOf(claim)));
    if (claim.outcome === 'granted' && !(await this.#transfers.isNewest())) this.#transition('lost');
  }

  /**
   * Called when the game has ended or will not run. The host role is released after the last upload. A start that was
   * refused because of a missing file must not delete that file for all members.
   */
  stopHosting({ hasRun = true } = {}): void {
    this.#isUnplayed = !hasRun && this.#wasUploaded;
    this.#lastUpload.resume();
    this.#transition('stopped');
  }

  /** Releases a host role that the backend granted late, after this computer had stopped waiting for it. */
  async releaseStaleRole(): Promise<void> {
    if (this.#state !== 'idle' || this.isBusy) return;
    await this.#role.changes.run(async () => {
      if (this.#state === 'idle') await this.#role.noteLateGrant();
    });
    if (this.#state === 'idle') this.stopHosting();
  }

  /** Called when the backend can be reached again. */
  retryNow(): void {
    if (this.#wait.reason) void this.#finish();
  }

  /** Cancels transfers and stops retrying after the user has signed out. The next request of the user resumes that. */
  async pauseRetries(): Promise<void> {
    this.#lastUpload.pause();
    await this.#transfers.cancelAll();
    this.#lastUpload.endAnnouncement();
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

  /** Uploads local changes. If no game runs, the host role is claimed only for the upload. */
  async upload(): Promise<Uploaded> {
    this.#lastUpload.resume();
    const isGameOver = this.#state === 'idle' || this.#state === 'finishing';
    const start = this.#startCount;
    try {
      const uploaded = await this.#transfers.upload();
      if (isGameOver && start === this.#startCount) this.#transition('sent');
      else this.#continueFinishing();
      return uploaded;
    } catch (error) {
      this.#transition(await this.#eventOf(error));
      throw error;
    }
  }

  /** Runs a task as the host while no transfer runs. A "replace" task is refused while a game runs or starts. */
  async asHost<Result>(task: HostTask, work: TaskWork<Result>): Promise<Result> {
    this.#lastUpload.resume();
    try {
      return await this.#transfers.runTask(task, work);
    } finally {
      if (this.#state === 'idle' || this.#state === 'finishing') {
        this.#transition('stopped');
        void this.#finish();
      }
    }
  }

  /** Replaces the local copy with the cloud version. Files with unsent changes are set aside. */
  async download(options: Pick<SyncOptions, 'setUp' | 'asksFirst'> = {}): Promise<void> {
    await this.asHost({ action: 'downloading', kind: 'replace' }, (copy, { signal }) =>
      bringUpToDate(copy, { signal, choice: 'cloud', ...options }),
    );
  }

  /** Cancels uploads before a task that makes them unnecessary. */
  cancelUploads(): void {
    this.#lastUpload.unschedule();
    this.#transfers.cancelUploads();
  }

  /**
   * Uploads what the last game has changed, if that is due. Throws only when a later attempt can succeed: other
   * failures mean that the copy is gone, or that other members have continued from an older version.
   */
  async uploadLastChanges(): Promise<void> {
    try {
      await this.#sendLastChanges();
    } catch (error) {
      if ((await this.#eventOf(error)) === 'failed') throw error;
    }
  }

  async #sendLastChanges(): Promise<void> {
    const copy = await this.parts.find();
    if (!copy) return;
    // A game from an earlier run of the application may still save.
    if (await gameRunningIn(copy.folder)) throw new Error(`A game still runs in ${copy.folder}`);
    if (await this.isLastUploadDue()) {
      await this.#transfers.upload();
      return;
    }
    const { role, post, restore, isPlayed } = await copy.note.read();
    if (role && (post || restore)) await this.#transfers.resolvePending();
    if (this.#isUnplayed && isPlayed)
      await copy.note.update((stored) => ({ ...stored, isPlayed: undefined }));
  }

  /** Whether the files are only out of reach, for example on a disconnected drive, and not deleted. */
  async #mayReturn(error: unknown): Promise<boolean> {
    const copy = isCopyMissing(error) ? await this.parts.find() : undefined;
    return copy !== undefined && (await folderState(copy.folder)) !== 'deleted';
  }

  /** Whether the last game's world was replaced before its upload. The user is told, and chooses at the next start. */
  async #isPlayUnsent(error: unknown): Promise<boolean> {
    if (this.#state !== 'finishing' || !isCopyReplaced(error)) return false;
    return (await (await this.parts.find())?.note.read())?.isPlayed === true;
  }

  /** Before the first upload, no other member can keep the host role, so a refusal is only temporary. */
  async #eventOf(error: unknown): Promise<HostingEvent> {
    if (isCopyGone(error)) {
      return (await this.#mayReturn(error)) || (await this.#isPlayUnsent(error)) ? 'failed' : 'sent';
    }
    if (!isHostingLost(error)) return 'failed';
    if (knownFailureOf(error)?.code !== 'hostedElsewhere') return 'lost';
    const copy = await this.parts.find().catch(() => undefined);
    const noted = await copy?.note.read().catch(() => undefined);
    return noted && isFirstUploadDue(noted) ? 'failed' : 'lost';
  }

  #transition(event: HostingEvent): void {
    const [state, action] = nextState(this.#state, event);
    this.#state = state;
    if (state !== 'finishing') {
      this.#lastUpload.cancel();
      this.#wait.clear();
    }
    if (action === 'upload') this.#lastUpload.announce();
    if (action === 'retry') this.#lastUpload.scheduleRetry();
    if (action === 'release') void this.#release();
    if (action === 'stop game') {
      this.parts
        .stopGame()
        .catch((error) => console.error('[Shared worlds] The game was not stopped:', messageOf(error)));
    }
  }

  /** Uploads the remaining changes and releases the host role. Never throws; failed steps are retried later. */
  #finish(): Promise<void> {
    this.#lastUpload.unschedule();
    this.#finishing ??= this.#finishOnce();
    return this.#finishing;
  }

  async #finishOnce(): Promise<void> {
    const start = this.#startCount;
    let event: HostingEvent = 'sent';
    let isMissing = false;
    try {
      await this.#sendLastChanges();
    } catch (error) {
      isMissing = isCopyMissing(error);
      if (!isAbort(error))
        console.error('[Shared worlds] The last upload failed and will be retried:', messageOf(error));
      event = await this.#eventOf(error);
      if (event === 'failed' && start === this.#startCount) this.#reportWait('sharedPlayWaits', error);
    }
    this.#finishing = undefined;
    this.#lastUpload.endAnnouncement();
    if (start === this.#startCount || event === 'lost') this.#transition(event);
    else if (this.#state === 'finishing') this.#transition('stopped');
    if (isMissing && event === 'failed' && this.#state === 'finishing') {
      this.#lastUpload.retryAfter(async (signal) => worldReturn(await this.currentCopy(), signal));
    }
    await this.#role.changes.idle();
  }

  /** Called after a transfer: the release of the host role may have been waiting for its end. */
  #continueFinishing(): void {
    if (this.#state === 'finishing') this.#lastUpload.schedule();
  }

  /** Queued with the claims, so that a start either keeps the role or claims it again. */
  #release(): Promise<void> {
    return this.#role.changes.run(async () => {
      // After a running transfer, this is called again.
      if (this.#state !== 'finishing' || this.#transfers.isBusy) return;
      try {
        const noted = await (await this.parts.find())?.note.read();
        if (noted?.role) {
          if (isDeletionUnanswered(noted) && !this.#isExiting) throw new FailureError('unlinkUnanswered');
          await this.#role.release();
        }
        this.#wait.end();
        this.#transition('released');
      } catch (error) {
        console.error(
          '[Shared worlds] The host role was not released and will be retried:',
          messageOf(error),
        );
        this.#reportWait('hostRoleWaits', error);
        this.#transition('failed');
      }
    });
  }

  /** While a game runs here, the other members wait for its end, and the user needs no message. */
  #reportWait(reason: WaitReason, error: unknown): void {
    if (this.#state !== 'finishing' || isAbort(error)) return;
    // If the role was never confirmed, the computer was probably offline and other members are not blocked.
    const isSilent = reason === 'hostRoleWaits' && this.#role.isUncertain;
    this.#wait.begin(reason, error, { isSilent });
  }
}
