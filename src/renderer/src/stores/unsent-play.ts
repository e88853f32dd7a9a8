import { create } from 'zustand';
import { openDialog } from '../lib/dialog-events';

interface Question {
  readonly serverId: string;
  /** Starts the server with the chosen copy of the world. */
  readonly start: (world: 'cloud' | 'local') => void;
}

interface UnsentPlay {
  /** The questions without an answer. The dialog shows the first one. */
  readonly questions: readonly Question[];
  /** When the user was last asked about each server. */
  readonly askedAt: ReadonlyMap<string, number>;
}

/**
 * "Unsent play" is what was played here in a shared world and is not uploaded yet. These are the pending questions which
 * copy of such a world to continue.
 */
export const useUnsentPlay = create<UnsentPlay>()(() => ({ questions: [], askedAt: new Map() }));

/** Called when a start finds unsent local changes and a newer world in the cloud. */
export function askAboutUnsentPlay(question: Question): void {
  useUnsentPlay.setState(({ questions, askedAt }) => ({
    questions: [...questions.filter(({ serverId }) => serverId !== question.serverId), question],
    askedAt: new Map(askedAt).set(question.serverId, Date.now()),
  }));
  openDialog('unsent-play');
}

/** Called when the first question is answered or dismissed. */
export const endQuestion = (): void =>
  useUnsentPlay.setState(({ questions }) => ({ questions: questions.slice(1) }));
