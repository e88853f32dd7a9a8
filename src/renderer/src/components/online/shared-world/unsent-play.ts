import { create } from 'zustand';
import { openDialog } from '../../../lib/dialog-events';

interface Question {
  readonly serverId: string;
  /** Starts the server with the world of the cloud, or with the one on this computer. */
  readonly start: (world: 'cloud' | 'local') => void;
}

/** The server about whose two worlds the player is asked. */
export const useUnsentPlay = create<{ readonly question: Question | null }>()(() => ({ question: null }));

/** A start has found play here that was never sent, beside a newer world in the cloud. */
export function askAboutUnsentPlay(question: Question): void {
  useUnsentPlay.setState({ question });
  openDialog('unsent-play');
}
