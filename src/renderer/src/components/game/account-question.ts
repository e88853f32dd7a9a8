import { create } from 'zustand';
import type { Failure } from '#shared/texts/failures';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { openDialog } from '../../lib/dialog-events';

interface Question {
  /** The join that waits for the player's answer. */
  readonly options: ClientLaunchOptions;
  /** Why the previous account no longer works. */
  readonly signedOut?: Failure;
}

export const useAccountQuestion = create<Question>()(() => ({ options: {} }));

/** Asks a player without a Minecraft account how to join. */
export function askForMinecraftAccount(question: Question): void {
  useAccountQuestion.setState(question, true);
  openDialog('minecraft-sign-in');
}
