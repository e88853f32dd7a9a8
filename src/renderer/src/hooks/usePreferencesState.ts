import { useCallback, useEffect, useState } from 'react';
import type { PreferenceSnapshot } from '#shared/types/preferences';
import { host } from '../lib/host';
import {
  type PreferencesMirror,
  useUserPreferencesGlobalStore,
  useUserPreferencesSelector,
} from '../stores/useUserPreferencesGlobalStore';

/** Every complete snapshot names the update channel; without it the host could not read the preferences. */
const isComplete = (preferences: PreferencesMirror | PreferenceSnapshot): boolean =>
  preferences.updateChannel !== undefined;

/** Whether the preferences are loaded, and a way to request them again. */
export function usePreferencesState(): {
  readonly state: 'loading' | 'ready' | 'failed';
  readonly retry: () => void;
} {
  const isKnown = useUserPreferencesSelector(isComplete);
  const [failed, setFailed] = useState(false);

  const load = useCallback(async () => {
    setFailed(false);
    try {
      const preferences = await host().getUserPreferences();
      useUserPreferencesGlobalStore.getState().setAll(preferences);
      setFailed(!isComplete(preferences));
    } catch {
      setFailed(true);
    }
  }, []);

  useEffect(() => {
    if (!isKnown) void load();
  }, [isKnown, load]);

  if (isKnown) return { state: 'ready', retry: load };
  return { state: failed ? 'failed' : 'loading', retry: load };
}
