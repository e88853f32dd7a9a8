/*
 * Keeps the unlock flag in local storage and lets components follow it through a window event.
 */
import { useSyncExternalStore } from 'react';
import { readLocal, removeLocal, writeLocal } from '../../../lib/local-store';

const STORAGE_KEY = 'vezorivarive-seasonal-themes-unlocked';
const CHANGED = 'SEASONAL_UNLOCK_CHANGED';

/** Whether the seasonal themes are offered all year. */
const isSeasonalUnlocked = (): boolean => readLocal(STORAGE_KEY) === '1';

/** Returns the new state. */
export function toggleSeasonalUnlocked(): boolean {
  if (isSeasonalUnlocked()) removeLocal(STORAGE_KEY);
  else writeLocal(STORAGE_KEY, '1');
  // Read back from storage, so that the event and the caller get the state that hooks will read.
  const unlocked = isSeasonalUnlocked();
  // The browser's own `storage` event does not fire in the window that made the change.
  dispatchEvent(new CustomEvent(CHANGED, { detail: unlocked }));
  return unlocked;
}

function subscribe(onChange: () => void): () => void {
  addEventListener(CHANGED, onChange);
  return () => removeEventListener(CHANGED, onChange);
}

export const useSeasonalUnlocked = (): boolean => useSyncExternalStore(subscribe, isSeasonalUnlocked);
