import { useCallback, useEffect, useState } from 'react';
import type { PlainResult } from '#shared/types/result';
import { useFolderReturns } from './useFolderReturns';

interface Source<Item> {
  /**
   * Calls `take` with each new list of the server, or `refuse` with the reason why there is none. The returned
   * function ends the subscription.
   */
  readonly subscribe: (
    serverId: string,
    take: (items: readonly Item[]) => void,
    refuse: (problem: unknown) => void,
  ) => () => void;
  /** Makes the host send the current list and every later one. */
  readonly begin: (serverId: string) => Promise<PlainResult>;
  readonly end: (serverId: string) => void;
}

export interface LiveList<Item> {
  /** Undefined until the host has sent them. */
  readonly items?: readonly Item[];
  /** Why the host cannot send them. */
  readonly problem?: unknown;
  readonly retry: () => void;
}

/** A list of one server that the host keeps up to date while a screen shows it. `source` must not change. */
export function useLiveList<Item>(serverId: string, source: Source<Item>): LiveList<Item> {
  const [list, setList] = useState<Omit<LiveList<Item>, 'retry'>>({});
  const [attempt, setAttempt] = useState(0);
  const folderReturns = useFolderReturns(serverId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt subscribes again.
  useEffect(() => {
    let isWanted = true;
    const fail = (problem: unknown) => isWanted && setList({ problem });
    setList({});
    const unsubscribe = source.subscribe(serverId, (items) => isWanted && setList({ items }), fail);
    source.begin(serverId).then((answer) => answer.success || fail(answer), fail);
    return () => {
      isWanted = false;
      unsubscribe();
      source.end(serverId);
    };
  }, [serverId, source, attempt, folderReturns]);
  return { ...list, retry: useCallback(() => setAttempt((before) => before + 1), []) };
}
