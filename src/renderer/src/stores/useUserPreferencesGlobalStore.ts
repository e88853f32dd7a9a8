import { create } from 'zustand';
import type { UserPreferences } from '#shared/types/preferences';

type KnownFromTheStart =
  'analyticsEnabled' | 'openOnStartup' | 'autoUpdatesEnabled' | 'acceptedPolicyIds' | 'dismissedBannerIds';

/** A preference without a value has not arrived yet, or the user has not chosen. */
export type PreferencesMirror = Partial<UserPreferences> & Pick<UserPreferences, KnownFromTheStart>;

interface Actions {
  /** Takes over every preference that is present and leaves the others. */
  readonly setAll: (preferences: Partial<UserPreferences>) => void;
}

/** The user's preferences as the host last sent them. Changing one is a request to the host. */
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
