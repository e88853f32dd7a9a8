import { create } from 'zustand';
import { appVersion } from '../lib/branding';
import { host } from '../lib/host';
import { type AppBanner, isBannerTargeted, isPolicyUpdateTargeted, type PolicyUpdate } from './notice-rules';
import { type PreferencesMirror, useUserPreferencesGlobalStore } from './useUserPreferencesGlobalStore';

interface NoticeState {
  /** The most important first. */
  readonly banners: readonly AppBanner[];
  /** The newest first. */
  readonly policyUpdates: readonly PolicyUpdate[];
  /** The one that the user is asked to agree to now. */
  readonly activePolicyModal: PolicyUpdate | undefined;
  /** What the user wanted to do when they were asked. */
  readonly pendingDeferredAction: (() => void) | undefined;
  readonly setActivePolicyModal: (policy: PolicyUpdate) => void;
}

/** What the makers of the application tell all its users. */
export const useNoticeStore = create<NoticeState>()((set) => ({
  banners: [],
  policyUpdates: [],
  activePolicyModal: undefined,
  pendingDeferredAction: undefined,
  setActivePolicyModal: (activePolicyModal) => set({ activePolicyModal }),
}));

const { getState, setState } = useNoticeStore;

/** The active rows of a table. Undefined when nobody could read it, which says nothing about what is in it. */
async function readActive<Row>(table: string, newestBy: string): Promise<readonly Row[] | undefined> {
  try {
    const answer = await host().supabase.fetchWithCache({
      query: {
        table,
        filters: [{ column: 'is_active', operator: 'eq', value: true }],
        orderBy: { column: newestBy, ascending: false },
      },
    });
    return answer.success ? (answer.data.fetchedEntries as readonly unknown[] as readonly Row[]) : undefined;
  } catch {
    return undefined;
  }
}

/** The first that waits for agreement. While the preferences are not known, nobody knows what was agreed to. */
const findPendingPolicyUpdate = (
  policies: readonly PolicyUpdate[],
  { updateChannel, installedAt, acceptedPolicyIds }: PreferencesMirror,
): PolicyUpdate | undefined =>
  updateChannel === undefined
    ? undefined
    : policies.find((policy) => isPolicyUpdateTargeted(policy, appVersion, installedAt, acceptedPolicyIds));

const pendingPolicy = (): PolicyUpdate | undefined =>
  findPendingPolicyUpdate(getState().policyUpdates, useUserPreferencesGlobalStore.getState());

/** Asks for the next agreement; when there is none left, what was waiting for it is done. */
function goOn(): void {
  const next = pendingPolicy();
  const { pendingDeferredAction } = getState();
  setState({ activePolicyModal: next, ...(!next && { pendingDeferredAction: undefined }) });
  if (!next) pendingDeferredAction?.();
}

let latestFetch = 0;

export async function fetchNotices(): Promise<void> {
  latestFetch += 1;
  const own = latestFetch;
  const [banners, policyUpdates] = await Promise.all([
    readActive<AppBanner>('app_banners', 'priority'),
    readActive<PolicyUpdate>('policy_updates', 'published_at'),
  ]);
  if (own !== latestFetch) return;
  setState({ ...(banners && { banners }), ...(policyUpdates && { policyUpdates }) });
  // What one is asked to agree to may have been taken back, or written anew.
  if (policyUpdates && getState().activePolicyModal) goOn();
}

/** Adds to a list of the preferences what the user has just answered, whatever the window knows of that list. */
async function remember(
  key: 'acceptedPolicyIds' | 'dismissedBannerIds',
  ids: readonly string[],
): Promise<void> {
  const stored = (await host().getUserPreferences())[key] ?? [];
  const all = [...new Set([...stored, ...ids])];
  if (all.length === stored.length) return;
  const answer = await host().setUserPreference(key, all);
  if (!answer.success) throw answer;
}

/** It goes when the host's next preferences are there. */
export const dismissBanner = (id: string): Promise<void> => remember('dismissedBannerIds', [id]);

/** The terms that a new user agrees to hold all that were added to them so far, whatever this computer's clock says. */
export const acceptKnownPolicyUpdates = (): Promise<void> =>
  remember(
    'acceptedPolicyIds',
    getState().policyUpdates.map(({ id }) => id),
  );

/** Fails when the agreement could not be stored; then it is still asked for. */
export async function acceptPolicyUpdate(id: string): Promise<void> {
  await remember('acceptedPolicyIds', [id]);
  useUserPreferencesGlobalStore.getState().setAll(await host().getUserPreferences());
  goOn();
}

/**
 * Whether the user has to agree to something first. Then `action` is done once they have; only the latest one waits.
 */
export function waitsForAgreement(action: () => void): boolean {
  const policy = pendingPolicy();
  if (policy) setState({ activePolicyModal: policy, pendingDeferredAction: action });
  return policy !== undefined;
}

/** What there is to tell this user at this moment. */
export function noticesFor(
  { banners, policyUpdates }: Pick<NoticeState, 'banners' | 'policyUpdates'>,
  preferences: PreferencesMirror,
): { readonly banner?: AppBanner; readonly pendingPolicy?: PolicyUpdate } {
  const { platform, arch } = host();
  const target = { version: appVersion, platform, arch, now: new Date() };
  return {
    banner: banners.find((banner) => isBannerTargeted(banner, target, preferences.dismissedBannerIds)),
    pendingPolicy: findPendingPolicyUpdate(policyUpdates, preferences),
  };
}
