import { FailureError } from '#node/failure';
import { SerialQueue } from '#node/serial-queue';
import type { WorldNote } from '../world-files';
import type { HostedCopy } from './copy-sync';
import type { HostingState } from './hosting-state';
import {
  type Claim,
  type ClaimOptions,
  claimRole,
  confirmGranted,
  ROLE_TIMEOUT_MS,
  releaseRole,
} from './role-requests';

/** "send" only changes the cloud. "replace" changes files of the local copy, and is refused while a game uses them. */
export type TaskKind = 'send' | 'replace';

/** What the host role and the transfers need to know of their `HostedWorld`. */
export interface CurrentWorld {
  readonly state: HostingState;
  /** The number of game starts so far. */
  readonly startCount: number;
  /** Throws when the server is no longer shared. */
  currentCopy(): Promise<HostedCopy>;
}

/**
 * The host role of one copy. The local note is written before each request, so that the role is released even if the
 * answer is lost or the application crashes.
 */
export class HostRole {
  /** Runs all changes of the role one after another. Claims use it by themselves. */
  readonly changes = new SerialQueue();
  #isUncertain = false;

  constructor(private readonly world: CurrentWorld) {}

  /** The role was requested, but the backend has never confirmed it. */
  get isUncertain(): boolean {
    return this.#isUncertain;
  }

  /** Claims the role, or confirms that this computer has it. `action` is what other members see. */
  claim(action: string, options?: ClaimOptions, kind: TaskKind = 'send'): Promise<Claim> {
    return this.changes.run(async () => {
      const { state } = this.world;
      if (kind === 'replace' && (state === 'preparing' || state === 'hosting')) {
        throw new FailureError('sharedWorldInUse');
      }
      const claim = await this.#request(state === 'hosting' ? 'hosting' : action, options);
      // Not noted before the role is granted, because this note cancels the upload of the latest changes.
      if (claim.outcome === 'granted' && kind === 'replace') await this.#note('claimed');
      return claim;
    });
  }

  /** Like `claim`, but throws when this computer cannot get the role. */
  async hold(action: string, signal: AbortSignal, kind?: TaskKind): Promise<HostedCopy> {
    confirmGranted(await this.claim(action, { signal }, kind));
    return this.world.currentCopy();
  }

  async #request(action: string, options?: ClaimOptions): Promise<Claim> {
    const copy = await this.world.currentCopy();
    const { role } = await copy.note.read();
    if (!role) await this.#note('claimed');
    const claim = await claimRole(copy, action, options);
    const isUnknown = claim.outcome === 'unknown';
    const wasNeverAsked = isUnknown && !claim.isAsked && !role;
    if (claim.outcome === 'refused' || wasNeverAsked) await this.#note(undefined);
    this.#isUncertain = isUnknown && (!role || this.#isUncertain);
    return claim;
  }

  /**
   * Notes that the copy is the newest version, and whether a game plays on it now. Throws when this computer has lost the
   * role in the meantime.
   */
  async markReady({ isPlayed = false } = {}): Promise<void> {
    const { note } = await this.world.currentCopy();
    const { role } = await note.update((stored) =>
      stored.role ? { ...stored, role: 'ready', isPlayed: isPlayed || stored.isPlayed } : stored,
    );
    if (!role) throw new FailureError('hostedElsewhere');
  }

  /** Notes a role that the backend granted after this computer had stopped waiting for the answer. */
  async noteLateGrant(): Promise<void> {
    const { note } = await this.world.currentCopy();
    await note.update((stored) => ({ ...stored, role: stored.role ?? 'claimed' }));
  }

  /** The caller runs this in `changes`. */
  async release(): Promise<void> {
    await this.#note('claimed'); // "ready" would let a game start without an answer
    await releaseRole(await this.world.currentCopy(), { timeoutMs: ROLE_TIMEOUT_MS });
    await this.#note(undefined);
  }

  async #note(role: WorldNote['role']): Promise<void> {
    const { note } = await this.world.currentCopy();
    await note.update((stored) => ({ ...stored, role }));
  }
}
