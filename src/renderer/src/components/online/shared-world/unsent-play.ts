import { create } from 'zustand';
import { openDialog } from '../../../lib/dialog-events';

interface Question {
  readonly serverId: string;
  /** Starts the server with the chosen copy of the world. */
  readonly start: (world: 'cloud' | 'local') => void;
}

/**
 * "Unsent play" is what was played here in a shared world and is not uploaded yet. This is the pending question which
 * copy of such a world to continue.
 */
export const useUnsentPlay = create<{ readonly question: Question | null }>()(() => ({ question: null }));

/** Called when a start finds unsent local changes and a newer world in the cloud. */
export function askAboutUnsentPlay(question: Question): void {
  useUnsentPlay.setState({ question });
  openDialog('unsent-play');
}
