interface Store {
  subscribe(listener: () => void): () => void;
}

/** Resolves with true when the condition holds for a store, or with false after `timeoutMs`, if it is given. */
export function waitForStore(store: Store, isTrue: () => boolean, timeoutMs?: number): Promise<boolean> {
  if (isTrue()) return Promise.resolve(true);
  return new Promise((resolve) => {
    const answer = (outcome: boolean) => {
      clearTimeout(timer);
      unfollow();
      resolve(outcome);
    };
    const timer = timeoutMs === undefined ? undefined : setTimeout(() => answer(false), timeoutMs);
    const unfollow = store.subscribe(() => isTrue() && answer(true));
  });
}
