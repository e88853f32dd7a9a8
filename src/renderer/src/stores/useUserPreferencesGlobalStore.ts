import { create } from 'zustand';
import type { UserPreferences } from '#shared/types/preferences';

type KnownFromTheStart =
  'analyticsEnabled' | 'openOnStartup' | 'autoUpdatesEnabled' | 'acceptedPolicyIds' | 'dismissedBannerIds';

/** A missing preference has not arrived yet, or the user has not chosen a value. */
export type PreferencesMirror = Partial<UserPreferences> & Pick<UserPreferences, KnownFromTheStart>;

interface Actions {
  /** Changes the preferences that are present and keeps the others. */
  readonly setAll: (preferences: Partial<UserPreferences>) => void;
}

/** The user's preferences as last sent by the host. Changes go to the host. */
export const useUserPreferencesGlobalStore = create<PreferencesMirror & Actions>()((set) => ({
  analyticsEnabled: true,
  openOnStartup: false,
  autoUpdatesEnabled: true,
  acceptedPolicyIds: [],
  dismissedBannerIds: [],
  setAll: (preferences) => set(preferences),
}));

export const useUserPreferencesSelector = <Value>(
  selector: (preferences: PreferencesMirror) => Value,
): Value => useUserPreferencesGlobalStore(selector);
