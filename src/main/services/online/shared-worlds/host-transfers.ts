import { resolveInterruptedMerge } from '../world-files';
import { fetchCloudVersion, resolvePendingPost, type Uploaded } from '../world-transfer';
import { bringUpToDate, type HostedCopy, type SyncOptions, sendChanges } from './copy-sync';
import type { CurrentWorld, HostRole, TaskKind } from './host-role';
import { SILENT_MS } from './role-requests';
import { TransferQueue } from './transfer-queue';

export interface HostTask {
  /** The host's current activity, which other members see. */
  readonly action: string;
  /** Distinguishes tasks with the same action: equal tasks that wait run once. */
  readonly about?: string;
  readonly kind: TaskKind;
}

/** What a task may use while this computer is the host. */
export interface TaskContext {
  readonly signal: AbortSignal;
  /** Throws when another computer has become the host. */
  readonly confirmRole: () => Promise<unknown>;
  /** Like `confirmRole`, for a task that begins to replace files of the copy. Throws also while a game uses them. */
  readonly confirmReplace: () => Promise<unknown>;
}

export type TaskWork<Result> = (copy: HostedCopy, context: TaskContext) => Promise<Result>;

const UPLOAD = 'upload';

/** The transfers of one copy. Each of them runs alone, and only while this computer has the host role. */
export class HostTransfers extends TransferQueue {
  #waitingStarts = 0;
  /** Aborted while a start waits for earlier transfers. */
  #startWaits = new AbortController();

  constructor(
    private readonly role: HostRole,
    private readonly world: CurrentWorld,
    /** Called when an upload makes no progress. */
    private readonly onStall: (why: unknown) => void,
  ) {
    super();
  }

  /** Uploads local changes. */
  upload(): Promise<Uploaded> {
    const upload = async (signal: AbortSignal) => {
      const { startCount } = this.world;
      return sendChanges(await this.role.hold('uploading', signal), {
        signal,
        isHosting: () => this.world.state === 'hosting',
        isGameOver: () =>
          this.world.startCount === startCount && ['idle', 'finishing'].includes(this.world.state),
        onNewest: () => this.role.markReady(), // a new start does not have to wait for this upload
        startWaits: this.#startWaits.signal,
        confirmRole: (requestSignal) => this.role.hold('uploading', requestSignal),
        shouldGiveUp: (why) => {
          this.onStall(why);
          return this.isUrgent;
        },
      });
    };
    return this.run(upload, { name: UPLOAD });
  }

  /** Uploads can be cancelled at any time, because their files are on this computer. */
  cancelUploads(): void {
    this.cancel((name) => name === UPLOAD);
  }

  /** Finds out whether the cloud has carried out an earlier upload or restore whose answer was lost. */
  async resolvePending(): Promise<void> {
    const resolve = async (signal: AbortSignal) =>
      resolvePendingPost(await this.role.hold('uploading', signal), signal);
    await this.run(resolve, { name: 'pending request' });
  }

  /** Brings the copy to the newest version before a game starts. `claimedAt`: when the host role was claimed. */
  async prepareStart({ signal: caller, ...options }: SyncOptions, claimedAt: number): Promise<void> {
    const update = async (signal: AbortSignal) => {
      await bringUpToDate(await this.world.currentCopy(), { ...options, signal });
      let comparedAt = claimedAt;
      // If this computer was asleep that long, another one may have taken the role and played.
      while (Math.abs(Date.now() - comparedAt) >= SILENT_MS) {
        comparedAt = Date.now();
        const copy = await this.role.hold('hosting', signal);
        await bringUpToDate(copy, { signal, onFetch: options.onFetch });
      }
    };
    this.#waitingStarts += 1;
    this.#startWaits.abort();
    try {
      await this.runUrgently(() => this.run(update, { signal: caller }));
    } finally {
      this.#waitingStarts -= 1;
      if (this.#waitingStarts === 0) this.#startWaits = new AbortController();
    }
  }

  /** Returns whether the cloud still has the version on which the copy is based. */
  isNewest(): Promise<boolean> {
    const compare = async () => {
      const { cloudServerId, note } = await this.world.currentCopy();
      const { version, post } = await note.read();
      return post !== undefined || (await fetchCloudVersion(cloudServerId)) === version;
    };
    return this.run(compare, { name: 'comparison' });
  }

  /** Runs a task that the user waits for. */
  runTask<Result>({ action, about = '', kind }: HostTask, work: TaskWork<Result>): Promise<Result> {
    const task = async (signal: AbortSignal) => {
      const copy = await this.role.hold(action, signal, kind);
      await resolveInterruptedMerge(copy.folder, copy.note);
      await resolvePendingPost(copy, signal);
      const confirmRole = () => this.role.hold(action, signal);
      const confirmReplace = () => this.role.hold(action, signal, 'replace');
      return work(copy, { signal, confirmRole, confirmReplace });
    };
    return this.runUrgently(() => this.run(task, { name: `${action} ${about}` }));
  }
}
