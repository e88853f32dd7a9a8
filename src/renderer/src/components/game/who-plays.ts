import { create } from 'zustand';
import type { Failure } from '#shared/texts/failures';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { openDialog } from '../../lib/dialog-events';

interface Question {
  /** The join that waits for the answer. */
  readonly options: ClientLaunchOptions;
  /** Why the account that there was does not work any more. */
  readonly signedOut?: Failure;
}

export const useWhoPlays = create<Question>()(() => ({ options: {} }));

/** Nobody is signed in to the game, and somebody wants to join. */
export function askWhoPlays(question: Question): void {
  useWhoPlays.setState(question, true);
  openDialog('who-plays');
}
