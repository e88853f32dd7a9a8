import { AbortError, Deadline, isAbort } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { gameRunningIn } from '#node/game-process';
import { computeDelayMs } from '#node/retry';
import { SerialQueue } from '#node/serial-queue';
import type { Failure } from '#shared/texts/failures';
import { waitForBackend } from '../backend';
import { noticeMovedFiles, settleMerge, type WorldNote } from '../world-files';
import { fetchCloudVersion, settlePost, type Uploaded } from '../world-transfer';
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
import { checkServerIsHere, isFirstDue, isOther, isWorldLost, unsentOf, unsentPlayOf } from './lost-world';
import { type Claim, claimRole, isMember, releaseRole, SILENT_MS } from './role';
import { TransferQueue } from './transfer-queue';
import { nextTurn, type Turn, type TurnEvent } from './turns';
import { LATE_MS } from './without-copy';

/** A server that is started again at once keeps the role, and nothing is sent in between. */
const PAUSE_MS = 4000;
/** Others cannot host until then. */
const RETRY = { initialDelayMs: 15_000, maxDelayMs: 5 * 60_000, backoffStrategy: 'exponential' } as const;

interface HostedWorldParts extends SyncParts {
  /** The copy as its record describes it now. Nothing when the server is not shared any more, or was removed. */
  readonly find: () => Promise<HostedCopy | undefined>;
  /** Whether what was played is to be sent when the game has ended. */
  readonly sendsAtEnd: (cloudServerId: string) => boolean;
  /** Somebody else has the world: whatever is played here from now on would not count. */
  readonly stopGame: () => Promise<unknown>;
  /**
   * No game runs here any more, but others cannot host yet. Called once, however often it is tried again, and without a
   * reason when they can.
   */
  readonly onWait?: (why?: Failure) => unknown;
  /** The last upload comes after a pause. The returned function is called when it is over, or does not come. */
  readonly onPause?: () => () => void;
  readonly pauseMs?: number;
}

type Obstacle = 'sharedPlayWaits' | 'hostRoleWaits' | 'restoreWaits';

/** Work on the cloud, or work that replaces what lies on this computer. */
type Kind = 'send' | 'replace';

interface HostWork {
  /** What others are told of it. */
  readonly action: string;
  /** Whatever makes it another work than one with the same action. */
  readonly about?: string;
  readonly kind: Kind;
}

/** The transfers that only send. */
const UPLOADS = new Set(['upload', 'last upload']);

/** How long the backend may take to say who has the role. */
const PATIENCE_MS = 15_000;
const isEndOpen = ({ endAskedAt = 0 }: WorldNote): boolean => Math.abs(Date.now() - endAskedAt) < LATE_MS;

/** For a game that may go on without an answer. */
const SHORT_PATIENCE_MS = 2000;
/** Most last uploads are over by then. A user who moves a folder is told about a longer one. */
const FOLDER_PATIENCE_MS = 20_000;

/**
 * One shared world of this computer: takes part in hosting it in turns. Everything that takes the role of the host or
 * gives it back, and every transfer, goes through here.
 */
export class HostedWorld {
  readonly #transfers = new TransferQueue();
  /** Whatever takes the role, gives it back or notes it. */
  readonly #roles = new SerialQueue();
  #turn: Turn = 'away';
  /** How often a game was about to start. What was sent before the latest of them does not hold what was played in it. */
  #starts = 0;
  #timer: NodeJS.Timeout | undefined;
  /** Nothing is tried again by itself. */
  #isResting = false;
  #leaving: Promise<void> | undefined;
  /** Aborted while a start waits for the transfers before it. */
  #startWaits = new AbortController();
  /** Why others cannot host yet, though no game runs here any more, and how many attempts have failed. */
  #obstacle: Obstacle | undefined;
  #failures = 0;
  /** While the last upload is still to come, or under way. */
  #endPause: (() => void) | undefined;
  /** How many wait for a transfer, and can do nothing else until then. */
  #hurried = 0;
  #folderWorks = 0;
  /** The role was asked for, and no answer has ever said that it is here. */
  #isRoleDoubtful = false;
  #isLastChance = false;

  constructor(private readonly parts: HostedWorldParts) {}

  get turn(): Turn {
    return this.#turn;
  }

  /** Whether something is on its way to the cloud or from there. */
  get isBusy(): boolean {
    return this.#transfers.isBusy || this.#leaving !== undefined;
  }

  /** Whether what was played could not be sent when the game had ended. */
  get uploadWaits(): boolean {
    return this.#turn === 'leaving' && this.#obstacle === 'sharedPlayWaits';
  }

  /** Whether a game has just ended here, and what comes after it is not done yet. */
  get isEnding(): boolean {
    return this.#endPause !== undefined;
  }

  /**
   * For work that somebody waits for: an upload that stands still fails meanwhile, also one from before. Otherwise it is
   * tried on for long, since all that it has sent would have to be sent anew.
   */
  async hurry<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#hurried += 1;
    try {
      return await work();
    } finally {
      this.#hurried -= 1;
    }
  }

  /**
   * Moves, copies or replaces the whole folder, and no transfer reads or writes it meanwhile. Fails when one takes long.
   */
  async betweenTransfers<Result>(work: () => Promise<Result>): Promise<Result> {
    const wait = new Deadline();
    wait.setLimit(FOLDER_PATIENCE_MS);
    const begin = () => {
      wait.end();
      return work();
    };
    this.#folderWorks += 1;
    try {
      return await this.hurry(() =>
        this.#transfers.run(`folder work ${this.#folderWorks}`, begin, wait.signal),
      );
    } catch (error) {
      throw wait.hasTimedOut ? new FailureError('sharedWorldOnItsWay') : error;
    } finally {
      wait.end();
      // The role may only have waited for this to end.
      if (this.#turn === 'leaving') this.#leaveIn(this.parts.pauseMs ?? PAUSE_MS);
    }
  }

  /**
   * Restores a backup of this computer, while no game runs. What was played last is sent before. The next upload keeps
   * the version that it replaces.
   */
  async restoreLocally<Result>(work: () => Promise<Result>): Promise<Result> {
    await this.hurry(() => this.leaveNow());
    return this.betweenTransfers(async () => {
      await this.#note({ isRestored: true });
      const result = await work();
      await this.#note({ isChosen: true }); // the next start need not ask which world to play on
      return result;
    });
  }

  /** The backend answers again. */
  tryAgain(): void {
    if (this.#turn === 'leaving' && this.#obstacle) void this.#leave();
  }

  /**
   * Takes the role of the host, and brings the copy here up to date. Fails when no game may start. Whoever calls this
   * calls `leave` afterwards, also when it has failed.
   */
  async arrive(options: SyncOptions): Promise<void> {
    const { signal, choice } = options;
    const start = ++this.#starts;
    this.#happens('enter');
    const world = await this.#world();
    await settleMerge(world.folder, world.note);
    if (choice !== 'cloud' && !options.setUp) await checkServerIsHere(world);
    const { role } = await world.note.read();
    const isCertain = role === 'ready' && !choice && !options.setUp && !(await isOther(world));
    let claimedAt = Date.now();
    const claim = await this.#claim('hosting', {
      signal,
      patienceMs: isCertain ? SHORT_PATIENCE_MS : PATIENCE_MS,
    });
    if (claim.is === 'refused') throw refusalOf(claim);
    // Somebody may have asked for a download just before.
    const isReady = isCertain && (await world.note.read()).role === 'ready';
    // The role was never given back, and so nobody else has played.
    if (claim.is === 'unknown' && !isReady) throw claim.error;
    // An upload of what was played before is under way. It finds out itself whether others have gone on.
    const isKnown = isReady && (claim.is === 'unknown' || this.#transfers.isBusy);
    if (!isKnown) {
      const bring = async (any: AbortSignal) => {
        await bringUpToDate(world, this.parts, { ...options, signal: any });
        // By the clock: whoever was asleep for so long may have lost the role, and others have played meanwhile.
        while (Math.abs(Date.now() - claimedAt) >= SILENT_MS) {
          claimedAt = Date.now();
          await this.#holdRole('hosting', any);
          await bringUpToDate(world, this.parts, { signal: any, onFetch: options.onFetch });
        }
      };
      this.#startWaits.abort();
      await this.hurry(() => this.#transfers.run(`arrival ${start}`, bring, signal)).finally(() => {
        if (start === this.#starts) this.#startWaits = new AbortController();
      });
    }
    await this.#roles.run(async () => {
      // It may have been cancelled meanwhile, and the role is on its way back.
      if (this.#turn !== 'arriving' || start !== this.#starts) throw new AbortError();
      await this.#noteReady();
      this.#happens('arrived');
    });
  }

  /**
   * A game runs already, from before the application was started or the world was shared. Without the role, it ends: it
   * cannot be brought up to date while it plays. Before the first upload it plays on: nobody else can.
   */
  async join(): Promise<void> {
    this.#starts += 1;
    this.#happens('enter');
    const world = await this.#world();
    const noted = await world.note.read();
    const isFirst = isFirstDue(noted);
    const claim = await this.#claim('hosting');
    if (claim.is === 'ours' && isFirst) await this.#noteReady();
    this.#happens('arrived');
    const isRefused = claim.is === 'refused' && (claim.isGone || !isFirst);
    if (isRefused || !(noted.role === 'ready' || isFirst)) this.#happens('lost');
  }

  /** Ends the game when somebody else has the world, or had it meanwhile and played. No answer changes nothing. */
  async checkRole(): Promise<void> {
    const claim = await this.#claim('hosting');
    if (claim.is === 'refused') this.#happens(await this.#eventOf(refusalOf(claim)));
    if (claim.is !== 'ours') return;
    await this.#transfers.run('comparison', async () => {
      const { cloudServerId, note } = await this.#world();
      const { version, post } = await note.read();
      if (!post && (await fetchCloudVersion(cloudServerId)) !== version) this.#happens('lost');
    });
  }

  /** No game writes to the copy any more. The role goes back once everything has arrived in the cloud. */
  leave(): void {
    this.#isResting = false;
    this.#happens('left');
  }

  /** The backend says that this computer hosts, though nobody here does: a request has arrived late. */
  async returnStray(): Promise<void> {
    if (this.#turn !== 'away' || this.isBusy) return;
    await this.#roles.run(async () => {
      const { role } = await (await this.#world()).note.read();
      if (this.#turn === 'away' && !role) await this.#note({ role: 'claimed' });
    });
    if (this.#turn === 'away') this.leave();
  }

  /** Nobody is signed in any more. Whatever is kept is taken up again by `leave`. */
  async rest(): Promise<void> {
    this.#isResting = true;
    clearTimeout(this.#timer);
    await this.#transfers.drop();
    this.#pauseEnds();
  }

  /** The same as `leave` without a pause. Resolves when the role is given back, or has to be kept for now. */
  async leaveNow(): Promise<void> {
    if (this.#turn === 'leaving') await this.#leave();
  }

  /**
   * The same before the application or the session ends, perhaps for good. A deletion without an answer no longer keeps the
   * role then: others could never host again, and what they play stays on their computers.
   */
  async leaveForGood(): Promise<void> {
    this.#isLastChance = true;
    try {
      await this.leaveNow();
    } finally {
      this.#isLastChance = false;
    }
  }

  /**
   * This copy is about to go, or the right to send it: what was played here reaches the others first, whatever is sent
   * otherwise, and then the role goes back. Fails when it could not be sent. Where others have gone on, or the user is no
   * member any more, only a copy that stays may keep for itself what it has. `world`: as it was when that was asked for.
   */
  async handOver(world: HostedCopy, { staysHere }: { readonly staysHere: boolean }): Promise<void> {
    if (await isWorldLost(world).catch(isCopyGone)) return;
    // Soon, this copy may be all that is left of the world.
    if (!staysHere && isEndOpen(await world.note.read())) throw new FailureError('unlinkUnanswered');
    try {
      await this.#settle().catch(async (error) => {
        // Otherwise there may be nothing here that they do not have.
        if ((await this.#eventOf(error)) === 'failed') throw error;
      });
      await noticeMovedFiles(world.folder, world.note);
      const unsent = await unsentOf(world);
      if (unsent === 'play') await this.upload();
      if (unsent === 'settings') {
        await this.upload().catch((error) =>
          console.warn('[Shared worlds] Some settings were not sent:', messageOf(error)),
        );
      }
      if (unsent === 'other world') throw new FailureError('sharedWorldMovedOn');
    } catch (error) {
      const problem = isCopyGone(error) ? undefined : await problemOf(world, error, staysHere);
      if (problem) throw problem;
    }
    await this.leaveNow();
  }

  /** While a game runs. Nobody else can play before the first upload, and so it does not wait for the next one. */
  async uploadFirst(): Promise<void> {
    const start = this.#starts;
    const isWanted = () => start === this.#starts && this.#turn === 'hosting';
    for (let attempt = 1; isWanted() && (await this.#isFirstDue()); attempt++) {
      try {
        await this.upload();
        if (attempt > 1) this.parts.onWait?.();
      } catch (error) {
        console.error('[Shared worlds] The first upload waits:', messageOf(error));
        // Whoever cancels it knows.
        if (attempt === 1 && !isAbort(error)) {
          this.parts.onWait?.({ code: 'sharedPlayWaits', values: { detail: messageOf(error) } });
        }
        await waitForBackend(computeDelayMs(attempt, RETRY));
      }
    }
  }

  async #isFirstDue(): Promise<boolean> {
    return isFirstDue((await (await this.parts.find())?.note.read()) ?? {});
  }

  /** Before the first upload, others have the role only until they hear that they cannot play yet. */
  async #eventOf(error: unknown): Promise<TurnEvent> {
    if (isCopyGone(error)) return 'sent';
    if (!isLost(error)) return 'failed';
    const isElsewhere = knownFailureOf(error)?.code === 'hostedElsewhere';
    const isShort = isElsewhere && (await this.#isFirstDue().catch(() => false));
    return isShort ? 'failed' : 'lost';
  }

  /** Sends what has changed. While no game runs here, the role is taken for that alone. */
  async upload(): Promise<Uploaded> {
    try {
      const { uploaded, start } = await this.#transfers.run('upload', async (signal) => {
        const isAtRest = this.#turn === 'away' || this.#turn === 'leaving';
        return { start: isAtRest && this.#starts, uploaded: await this.#upload(signal) };
      });
      if (start === this.#starts) this.#happens('sent');
      return uploaded;
    } catch (error) {
      // While no game runs, the role may only have waited for this to end.
      this.#happens(await this.#eventOf(error));
      throw error;
    }
  }

  async #upload(signal: AbortSignal): Promise<Uploaded> {
    const world = await this.#holdRole('uploading', signal);
    return sendChanges(world, {
      signal,
      isOwner: this.parts.isOwner,
      isHosting: () => this.#turn === 'hosting',
      onNewest: () => this.#noteReady(), // a start need not wait for the end of this upload
      startWaits: this.#startWaits.signal,
      confirmRole: (asked) => this.#holdRole('uploading', asked),
      givesUp: (why) => {
        this.#tellWait('sharedPlayWaits', why);
        return this.#hurried > 0;
      },
    });
  }

  /**
   * Does something for which only the host of the world may be, and while no other transfer runs. "replace" is refused
   * while a game runs, or is about to. `confirmRole` fails when others have taken over meanwhile, as from a computer that
   * was asleep.
   */
  async asHost<Result>(
    { action, about = '', kind }: HostWork,
    work: (copy: HostedCopy, signal: AbortSignal, confirmRole: () => Promise<unknown>) => Promise<Result>,
  ): Promise<Result> {
    try {
      return await this.hurry(() =>
        this.#transfers.run(`${action} ${about}`, async (signal) => {
          const world = await this.#holdRole(action, signal, kind);
          await settleMerge(world.folder, world.note);
          await settlePost(world, signal);
          return work(world, signal, () => this.#holdRole(action, signal));
        }),
      );
    } finally {
      if (this.#turn === 'away' || this.#turn === 'leaving') {
        this.#happens('left');
        void this.#leave();
      }
    }
  }

  /** Replaces the copy here by the one in the cloud. What was never sent is set aside. */
  async download(setUp?: SetUp): Promise<void> {
    await this.asHost({ action: 'downloading', kind: 'replace' }, (world, signal) =>
      bringUpToDate(world, this.parts, { signal, choice: 'cloud', setUp }),
    );
  }

  /**
   * Ends the group by `end`, which deletes what the cloud has: the newest version comes here first, and nobody can play
   * meanwhile. `end` asks for `confirm` before it tries again, which fails when that is not so any more. `setUp`: for a copy
   * that has no files yet.
   */
  async disband(end: (confirm: () => Promise<void>) => Promise<void>, setUp?: SetUp): Promise<void> {
    clearTimeout(this.#timer);
    // What is being sent is here. Whatever else goes on, such as a restore, ends first.
    this.#transfers.cancel((name) => UPLOADS.has(name));
    const work = { action: 'downloading', about: 'the last version', kind: 'send' } as const;
    await this.asHost(work, (world, signal, confirmRole) => {
      const confirmReplace = () => this.#holdRole('downloading', signal, 'replace');
      return endWithNewestVersion(world, this.parts, end, { signal, setUp, confirmRole, confirmReplace });
    });
  }

  /** Fails unless this computer has the role. */
  async #holdRole(action: string, signal: AbortSignal, kind: Kind = 'send'): Promise<HostedCopy> {
    const claim = await this.#claim(this.#turn === 'hosting' ? 'hosting' : action, { signal }, kind);
    if (claim.is === 'refused') throw refusalOf(claim);
    if (claim.is === 'unknown') throw claim.error;
    return this.#world();
  }

  /** It is noted before it is asked for: a claim whose answer is lost, here or in a crash, is given back all the same. */
  #claim(
    action: string,
    {
      signal,
      patienceMs = PATIENCE_MS,
    }: { readonly signal?: AbortSignal; readonly patienceMs?: number } = {},
    kind: Kind = 'send',
  ): Promise<Claim> {
    this.#isResting = false;
    return this.#roles.run(async () => {
      const copy = await this.#world();
      if (kind === 'replace' && (this.#turn === 'arriving' || this.#turn === 'hosting')) {
        throw new FailureError('sharedWorldInUse');
      }
      const { role } = await copy.note.read();
      if (!role) await this.#note({ role: 'claimed' });
      const claim = await within(patienceMs, (limited) => claimRole(copy, action, limited), signal);
      const isUnknown = claim.is === 'unknown';
      const wasNeverAsked = isUnknown && !claim.isAsked && !role;
      if (claim.is === 'refused' || wasNeverAsked) await this.#note({ role: undefined });
      this.#isRoleDoubtful = isUnknown && (!role || this.#isRoleDoubtful);
      // Not before: until something is replaced, what was played last is still to be sent.
      if (claim.is === 'ours' && kind === 'replace') await this.#note({ role: 'claimed' });
      return claim;
    });
  }

  async #world(): Promise<HostedCopy> {
    const world = await this.parts.find();
    if (!world) throw new FailureError('notSharedWithYou');
    return world;
  }

  async #note(change: Partial<WorldNote>): Promise<void> {
    const { note } = await this.#world();
    await note.update((stored) => ({ ...stored, ...change }));
  }

  /** Only what has the role can be ready: it may have been lost meanwhile. */
  async #noteReady(): Promise<void> {
    const { note } = await this.#world();
    const { role } = await note.update((stored) => (stored.role ? { ...stored, role: 'ready' } : stored));
    if (!role) throw new FailureError('hostedElsewhere');
  }

  #happens(event: TurnEvent): void {
    const [turn, deed] = nextTurn(this.#turn, event);
    this.#turn = turn;
    if (turn !== 'leaving') {
      clearTimeout(this.#timer);
      this.#obstacle = undefined;
      this.#failures = 0;
    }
    if (turn !== 'leaving' || deed === 'upload') this.#pauseEnds();
    if (deed === 'upload') {
      this.#endPause = this.parts.onPause?.();
      this.#leaveIn(this.parts.pauseMs ?? PAUSE_MS);
    }
    if (deed === 'retry') this.#leaveIn(computeDelayMs(Math.max(1, this.#failures), RETRY));
    if (deed === 'release') void this.#release();
    if (deed === 'stop game') {
      this.parts
        .stopGame()
        .catch((error) => console.error('[Shared worlds] The game was not stopped:', messageOf(error)));
    }
  }

  #pauseEnds(): void {
    this.#endPause?.();
    this.#endPause = undefined;
  }

  #leaveIn(ms: number): void {
    clearTimeout(this.#timer);
    if (this.#isResting) return;
    this.#timer = setTimeout(() => void this.#leave(), ms).unref();
  }

  /** Sends what is left to send, and gives the role back. Never fails: what did not work is tried again later. */
  #leave(): Promise<void> {
    clearTimeout(this.#timer);
    const start = this.#starts;
    this.#leaving ??= this.#settle()
      .then(
        (): TurnEvent => 'sent',
        async (error): Promise<TurnEvent> => {
          if (!isAbort(error)) console.error('[Shared worlds] The last upload waits:', messageOf(error));
          const event = await this.#eventOf(error);
          if (event === 'failed' && start === this.#starts) this.#wait('sharedPlayWaits', error);
          return event;
        },
      )
      .then(async (event) => {
        this.#leaving = undefined;
        this.#pauseEnds();
        if (start === this.#starts || event === 'lost') this.#happens(event);
        else if (this.#turn === 'leaving') this.#happens('left');
        await this.#roles.idle();
      });
    return this.#leaving;
  }

  #wait(code: Obstacle, error: unknown): void {
    if (isAbort(error) || this.#turn !== 'leaving') return;
    this.#failures += 1;
    this.#tellWait(code, error);
  }

  #tellWait(code: Obstacle, error: unknown): void {
    if (this.#turn !== 'leaving') return;
    const known = knownFailureOf(error);
    const failure = known?.code === 'restoreWaits' ? known : { code, values: { detail: messageOf(error) } };
    if (this.#obstacle === failure.code) return;
    this.#obstacle = failure.code;
    // A start without a network has hardly taken the role.
    if (!(this.#isRoleDoubtful && code === 'hostRoleWaits')) this.parts.onWait?.(failure);
  }

  async #settle(): Promise<void> {
    const world = await this.parts.find();
    if (!world) return;
    // Of an earlier run of the application: it may still save.
    if (await gameRunningIn(world.folder)) throw new Error(`A game still runs in ${world.folder}`);
    const noted = await world.note.read();
    const { role, post, restore } = noted;
    if (isFirstDue(noted) || (role === 'ready' && this.parts.sendsAtEnd(world.cloudServerId))) {
      await this.#transfers.run('last upload', (signal) => this.#upload(signal));
    } else if (role && (post || restore)) {
      await this.#transfers.run('last answer', async (signal) =>
        settlePost(await this.#holdRole('uploading', signal), signal),
      );
    }
  }

  /** In one chain with the claims: a start that comes meanwhile either keeps the role or takes it anew. */
  #release(): Promise<void> {
    return this.#roles.run(async () => {
      // The end of whatever is under way brings us here once more.
      if (this.#turn !== 'leaving' || this.#transfers.isBusy) return;
      try {
        const world = await this.parts.find();
        const noted = (await world?.note.read()) ?? {};
        if (world && noted.role) {
          if (isEndOpen(noted) && !this.#isLastChance) throw new FailureError('unlinkUnanswered');
          // First: "ready" lets a game start without an answer.
          await this.#note({ role: 'claimed' });
          await within(PATIENCE_MS, (signal) => releaseRole(world, signal));
          await this.#note({ role: undefined });
        }
        if (this.#obstacle) this.parts.onWait?.();
        this.#happens('released');
      } catch (error) {
        console.error('[Shared worlds] The role of the host is given back later:', messageOf(error));
        this.#wait('hostRoleWaits', error);
        this.#happens('failed');
      }
    });
  }
}

async function within<Answer>(
  ms: number,
  ask: (signal: AbortSignal) => Promise<Answer>,
  caller?: AbortSignal,
): Promise<Answer> {
  const limit = new Deadline(caller);
  limit.setLimit(ms);
  try {
    return await ask(limit.signal);
  } finally {
    limit.end();
  }
}

/** Why a copy, or a membership, has to stay for now: its last play could not be sent. */
async function problemOf(
  world: HostedCopy,
  cause: unknown,
  staysHere: boolean,
): Promise<FailureError | undefined> {
  const code = knownFailureOf(cause)?.code;
  const detail = messageOf(cause);
  // Whoever is no member any more is refused in many words.
  const isIn = () => within(PATIENCE_MS, (signal) => isMember(world, signal)).catch(() => true);
  const isOver = code === 'notSharedWithYou' || (!isLost(cause) && !(await isIn()));
  if (staysHere) {
    // Without a noted version, nobody knows whether others have gone on from what was played here.
    const isUnknown = code === 'sharedWorldMovedOn' && (await world.note.read()).version === undefined;
    if (isOver || (isLost(cause) && !isUnknown)) return undefined;
    const why = isUnknown ? new FailureError('unsentPlayHere').message : detail;
    return new FailureError('lastPlayStaysHere', { detail: why }, { cause });
  }
  if (isOver) {
    const isUnsent = await unsentPlayOf(world).catch(() => true);
    return isUnsent ? new FailureError('notSharedWithYou', {}, { cause }) : undefined;
  }
  if (code === 'sharedWorldMovedOn') return new FailureError('unsentPlayHere', {}, { cause });
  return new FailureError('lastPlayNotSent', { detail }, { cause });
}

const refusalOf = ({ isGone }: Claim & { readonly is: 'refused' }) =>
  new FailureError(isGone ? 'notSharedWithYou' : 'hostedElsewhere');
