interface Followed {
  subscribe(listener: () => void): () => void;
}

/** Resolves with true when the condition holds for a store, or with false after `patienceMs`. */
export function until(store: Followed, isSo: () => boolean, patienceMs: number): Promise<boolean> {
  if (isSo()) return Promise.resolve(true);
  return new Promise((resolve) => {
    const answer = (outcome: boolean) => {
      clearTimeout(timer);
      unfollow();
      resolve(outcome);
    };
    const timer = setTimeout(() => answer(false), patienceMs);
    const unfollow = store.subscribe(() => isSo() && answer(true));
  });
}
