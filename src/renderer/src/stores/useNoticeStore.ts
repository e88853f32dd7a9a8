import { create } from 'zustand';
import { appVersion } from '../lib/branding';
import { host } from '../lib/host';
import type { AppBanner, PolicyUpdate } from './notice-rules';
import { type PreferencesMirror, useUserPreferencesGlobalStore } from './useUserPreferencesGlobalStore';

interface NoticeState {
  /** The most important first. */
  readonly banners: readonly AppBanner[];
  /** The newest first. */
  readonly policyUpdates: readonly PolicyUpdate[];
  /** The terms that the user is asked to accept now. */
  readonly activePolicyModal: PolicyUpdate | undefined;
  /** The action that the request to accept terms interrupted. */
  readonly pendingDeferredAction: (() => void) | undefined;
  readonly setActivePolicyModal: (policy: PolicyUpdate) => void;
}

/** Messages of the makers to the users. */
export const useNoticeStore = create<NoticeState>()((set) => ({
  banners: [],
  policyUpdates: [],
  activePolicyModal: undefined,
  pendingDeferredAction: undefined,
  setActivePolicyModal: (activePolicyModal) => set({ activePolicyModal }),
}));

const { getState, setState } = useNoticeStore;

/** Loaded with the first notices, because their library would delay the first screen. */
let rules: typeof import('./notice-rules') | undefined;

/** The active rows of a table; undefined when the table could not be read. */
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

/** The first terms that the user has not accepted. Undefined until the preferences are loaded. */
const findPendingPolicyUpdate = (
  policies: readonly PolicyUpdate[],
  { updateChannel, installedAt, acceptedPolicyIds }: PreferencesMirror,
): PolicyUpdate | undefined =>
  updateChannel === undefined
    ? undefined
    : policies.find((policy) =>
        rules?.isPolicyUpdateTargeted(policy, appVersion, installedAt, acceptedPolicyIds),
      );

const pendingPolicy = (): PolicyUpdate | undefined =>
  findPendingPolicyUpdate(getState().policyUpdates, useUserPreferencesGlobalStore.getState());

/** Asks for the next acceptance, or runs the interrupted action when none is left. */
function continueOrAskAgain(): void {
  const next = pendingPolicy();
  const { pendingDeferredAction } = getState();
  setState({ activePolicyModal: next, ...(!next && { pendingDeferredAction: undefined }) });
  if (!next) pendingDeferredAction?.();
}

let latestFetch = 0;

export async function fetchNotices(): Promise<void> {
  latestFetch += 1;
  const thisFetch = latestFetch;
  const [banners, policyUpdates] = await Promise.all([
    readActive<AppBanner>('app_banners', 'priority'),
    readActive<PolicyUpdate>('policy_updates', 'published_at'),
  ]);
  rules ??= await import('./notice-rules');
  if (thisFetch !== latestFetch) return;
  setState({ ...(banners && { banners }), ...(policyUpdates && { policyUpdates }) });
  // The terms shown now may have been withdrawn or changed.
  if (policyUpdates && getState().activePolicyModal) continueOrAskAgain();
}

/**
 * Adds the user's answer to a list in the preferences. Reads that list from the host first, since the
 * window's copy may be outdated.
 */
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

/** The banner disappears with the host's next preferences. */
export const dismissBanner = (id: string): Promise<void> => remember('dismissedBannerIds', [id]);

/**
 * A new user accepts the current terms, which contain all earlier changes, whatever the computer's clock
 * says.
 */
export const acceptKnownPolicyUpdates = (): Promise<void> =>
  remember(
    'acceptedPolicyIds',
    getState().policyUpdates.map(({ id }) => id),
  );

/** Rejects when the acceptance could not be stored; the user is then asked again. */
export async function acceptPolicyUpdate(id: string): Promise<void> {
  await remember('acceptedPolicyIds', [id]);
  useUserPreferencesGlobalStore.getState().setAll(await host().getUserPreferences());
  continueOrAskAgain();
}

/**
 * Whether the user has to accept terms first. `action` then runs after the acceptance; only the latest one is
 * kept.
 */
export function requiresAgreement(action: () => void): boolean {
  const policy = pendingPolicy();
  if (policy) setState({ activePolicyModal: policy, pendingDeferredAction: action });
  return policy !== undefined;
}

/** The banners for this user at this time. */
export function noticesFor(
  { banners, policyUpdates }: Pick<NoticeState, 'banners' | 'policyUpdates'>,
  preferences: PreferencesMirror,
): { readonly banner?: AppBanner; readonly pendingPolicy?: PolicyUpdate } {
  const { platform, arch } = host();
  const target = { version: appVersion, platform, arch, now: new Date() };
  return {
    banner: banners.find((banner) => rules?.isBannerTargeted(banner, target, preferences.dismissedBannerIds)),
    pendingPolicy: findPendingPolicyUpdate(policyUpdates, preferences),
  };
}
