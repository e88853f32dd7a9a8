/*
 * Runs one action for several players of a server, one after the other, and reports the outcome in
 * a toast. Both exported functions refuse to start while the server has a run, then pass their
 * work to `forEachPlayer`, which publishes its progress in a store that `useBulkRun` reads.
 */
import { toast } from 'sonner';
import { create } from 'zustand';
import type { PlayerEntry } from '#shared/types/contract/servers/live';
import { failureText } from '../../../../lib/failure-text';
import { withVisualOnlyText } from '../../../../lib/visual-only-text';
import { t } from '../../../../locales/i18n';
import { changeList, deleteData, type ListChange } from './player-commands';

interface BulkRun {
  readonly deletes: boolean;
  /** The number of the current player, counted from one. */
  readonly current: number;
  readonly total: number;
}

/** The running actions for several players, by server. They continue when the user leaves the tab. */
const useRuns = create<ReadonlyMap<string, BulkRun>>()(() => new Map());

/**
 * Selects the entry of one server, so progress on another server doesn't redraw the caller.
 */
export const useBulkRun = (serverId: string): BulkRun | undefined => useRuns((runs) => runs.get(serverId));

function show(serverId: string, run: BulkRun | undefined): void {
  // Zustand compares states by identity, so a change to the existing map would go unnoticed.
  const runs = new Map(useRuns.getState());
  if (run) runs.set(serverId, run);
  else runs.delete(serverId);
  // `true` replaces the state. The default merge would copy the map into a plain object and lose
  // its entries.
  useRuns.setState(runs, true);
}

/** Runs an action for each player in turn, also after a failure. `work` resolves with the failure, if there is one. */
async function forEachPlayer(
  serverId: string,
  players: readonly PlayerEntry[],
  deletes: boolean,
  work: (player: PlayerEntry, current: number) => Promise<unknown>,
): Promise<{ readonly succeeded: number; readonly firstProblem?: unknown }> {
  const total = players.length;
  let succeeded = 0;
  let firstProblem: unknown;
  try {
    for (const [index, player] of players.entries()) {
      show(serverId, { deletes, current: index + 1, total });
      const problem = await work(player, index + 1);
      // Only the first problem is kept for the message. If the second and fourth of five players
      // fail, the result is three successes and the problem of the second.
      if (problem) firstProblem ??= problem;
      else succeeded++;
    }
  } finally {
    // Also runs if `work` rejects; otherwise the server would count as busy from then on.
    show(serverId, undefined);
  }
  return { succeeded, firstProblem };
}

const isBusy = (serverId: string): boolean => useRuns.getState().has(serverId);

/** `action` is the name of the action as shown to the user. */
export async function changeListForAll(
  serverId: string,
  players: readonly PlayerEntry[],
  change: ListChange,
  action: string,
): Promise<void> {
  // Nothing is awaited between this check and the first `show`, so two quick calls can't both
  // start a run.
  if (players.length === 0 || isBusy(serverId)) return;
  const { succeeded, firstProblem } = await forEachPlayer(serverId, players, false, ({ name }) =>
    changeList(serverId, change, name),
  );
  const failed = players.length - succeeded;
  if (failed === 0) {
    const description = t('dashboard:players.bulkCompletedDesc', { action, count: succeeded });
    toast.success(t('dashboard:players.bulkCompleted'), { description });
  } else if (succeeded > 0) {
    const counts = t('dashboard:players.bulkPartialDesc', { succeeded, failed });
    const description = `${counts} ${failureText(firstProblem)}`;
    toast.warning(t('dashboard:players.bulkPartial'), { description });
  } else {
    const description = `${t('dashboard:players.bulkFailedDesc', { action })} ${failureText(firstProblem)}`;
    toast.error(t('dashboard:players.bulkFailed'), { description });
  }
}

export async function deleteDataOfAll(serverId: string, players: readonly PlayerEntry[]): Promise<void> {
  const total = players.length;
  if (total === 0 || isBusy(serverId)) return;
  // The id is passed to each later toast, so that a single toast shows the start, the progress and
  // the result.
  const id = toast.loading(t('dashboard:players.bulkDeleteProgress', { current: 0, total }), {
    description: t('dashboard:players.bulkDeleteStarting'),
  });
  const { succeeded, firstProblem } = await forEachPlayer(serverId, players, true, (player, current) => {
    toast.loading(withVisualOnlyText('', t('dashboard:players.bulkDeleteProgress', { current, total })), {
      id,
      description: withVisualOnlyText('', player.name),
    });
    return deleteData(serverId, player.id, player.name);
  });
  const failed = total - succeeded;
  const end = { id, description: firstProblem ? failureText(firstProblem) : undefined };
  if (failed === 0) toast.success(t('dashboard:players.bulkDeleteSuccess', { count: succeeded }), end);
  else if (succeeded > 0) {
    toast.warning(t('dashboard:players.bulkDeletePartial', { succeeded, failed }), end);
  } else toast.error(t('dashboard:players.bulkDeleteFailed'), end);
}
