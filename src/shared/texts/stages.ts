import type { Phrase } from './phrase';

/** What long work does at this moment, as the player reads it. Other languages: the window's `stages` texts. */
export const STAGES = {
  /** What a program says that we did not write, such as the installer of a loader. */
  said: '{{text}}',
} as const;

export type Stage = Phrase<typeof STAGES>;
export type StageCode = Stage['code'];
