import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import type { Failure } from '#shared/texts/failures';

export type WaitReason = 'sharedPlayWaits' | 'hostRoleWaits' | 'restoreWaits';

/** Tells the user once why other members must wait although no game runs here, and when they can host again. */
export class WaitNotice {
  #reason: WaitReason | undefined;

  /** `tell` gets the reason, or nothing when the other members can host again. */
  constructor(private readonly tell: (why?: Failure) => unknown = () => {}) {}

  get reason(): WaitReason | undefined {
    return this.#reason;
  }

  /** `isSilent`: the other members are probably not blocked, and the user gets no message. */
  begin(reason: WaitReason, error: unknown, { isSilent = false } = {}): void {
    // The upload may wait for an unanswered restore, which has a message of its own.
    const givenFailure = knownFailureOf(error);
    const failure =
      givenFailure?.code === 'restoreWaits'
        ? givenFailure
        : { code: reason, values: { detail: messageOf(error) } };
    if (this.#reason === failure.code) return;
    this.#reason = failure.code;
    if (!isSilent) this.tell(failure);
  }

  /** The other members can host again. */
  end(): void {
    if (this.#reason) this.tell();
    this.#reason = undefined;
  }

  /** A game runs here again, so that the other members wait for its end. */
  clear(): void {
    this.#reason = undefined;
  }
}
