import { create } from 'zustand';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { openDialog } from '../../lib/dialog-events';

interface Question {
  /** The join that waits for the answer. */
  readonly options: ClientLaunchOptions;
  /** There was an account, and Microsoft has ended its sign-in. */
  readonly isSignedOut: boolean;
}

export const useWhoPlays = create<Question>()(() => ({ options: {}, isSignedOut: false }));

/** Nobody is signed in to the game, and somebody wants to join. */
export function askWhoPlays(question: Question): void {
  useWhoPlays.setState(question);
  openDialog('who-plays');
}
