/*
 * Turns reported stages into the progress of one modpack, from the stage that names it until its
 * last file or the ready stage clears it.
 */
import type { Stage } from '#shared/texts/stages';

/** The download progress of the modpack for the game. */
export interface PackProgress {
  readonly name: string;
  readonly done: number;
  readonly total: number;
}

export function nextPackProgress(before: PackProgress | undefined, stage: Stage): PackProgress | undefined {
  switch (stage.code) {
    case 'installingClientPack': {
      const { name, count } = stage.values;
      return { name: String(name), done: 0, total: Number(count) };
    }
    case 'packFile':
    case 'packFilePresent': {
      const [done, total] = [Number(stage.values.number), Number(stage.values.count)];
      // File stages carry no pack name, so without a begun pack there is nothing to continue.
      return before && done < total ? { ...before, done, total } : undefined;
    }
    case 'clientModsReady':
      return undefined;
    default:
      return before;
  }
}
