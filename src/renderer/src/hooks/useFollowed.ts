import { useCallback, useEffect, useState } from 'react';
import type { PlainResult } from '#shared/types/result';

interface Source<Item> {
  /** Calls `take` with each new list of the server. The returned function ends the subscription. */
  readonly hear: (serverId: string, take: (items: readonly Item[]) => void) => () => void;
  /** Makes the host send the current list and every later one. */
  readonly begin: (serverId: string) => Promise<PlainResult>;
  readonly end: (serverId: string) => void;
}

export interface Followed<Item> {
  /** Undefined until the host has sent them. */
  readonly items?: readonly Item[];
  /** Why the host cannot send them. */
  readonly problem?: unknown;
  readonly retry: () => void;
}

/** A list of one server that the host keeps up to date while a screen shows it. `source` must not change. */
export function useFollowed<Item>(serverId: string, source: Source<Item>): Followed<Item> {
  const [followed, setFollowed] = useState<Omit<Followed<Item>, 'retry'>>({});
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt subscribes again.
  useEffect(() => {
    let isWanted = true;
    const fail = (problem: unknown) => isWanted && setFollowed({ problem });
    setFollowed({});
    const stopHearing = source.hear(serverId, (items) => isWanted && setFollowed({ items }));
    source.begin(serverId).then((answer) => answer.success || fail(answer), fail);
    return () => {
      isWanted = false;
      stopHearing();
      source.end(serverId);
    };
  }, [serverId, source, attempt]);
  return { ...followed, retry: useCallback(() => setAttempt((before) => before + 1), []) };
}
