import { create } from 'zustand';
import type { NetworkDiagnosis } from '#shared/types/contract/network/reachability';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';

interface NetworkStatusState {
  /** The latest look at the way to the internet. */
  readonly currentStatus: NetworkDiagnosis | null;
  /** The user has closed the notice about it. */
  readonly dismissed: boolean;
  readonly isChecking: boolean;
  readonly setStatus: (diagnosis: NetworkDiagnosis) => void;
  readonly dismissBanner: () => void;
  /** Looks again. Answers null when nobody could. */
  readonly runCheck: (targetHost?: string) => Promise<NetworkDiagnosis | null>;
}

/** A closed notice comes back only with other news. */
const withStatus =
  (currentStatus: NetworkDiagnosis) =>
  (before: NetworkStatusState): Partial<NetworkStatusState> => ({
    currentStatus,
    dismissed: before.dismissed && before.currentStatus?.state === currentStatus.state,
  });

export const useNetworkStatusStore = create<NetworkStatusState>()((set) => ({
  currentStatus: null,
  dismissed: false,
  isChecking: false,
  setStatus: (currentStatus) => set(withStatus(currentStatus)),
  dismissBanner: () => set({ dismissed: true }),
  runCheck: async (targetHost) => {
    set({ isChecking: true });
    try {
      const currentStatus = await host().diagnoseNetwork(targetHost);
      set(withStatus(currentStatus));
      set({ isChecking: false });
      return currentStatus;
    } catch {
      set({ isChecking: false });
      return null;
    }
  },
}));

/** What there is to tell the user: nothing while they are online, or have closed the notice. */
export const selectNetworkTrouble = ({
  currentStatus,
  dismissed,
}: NetworkStatusState): NetworkDiagnosis | undefined =>
  currentStatus && currentStatus.state !== 'online' && !dismissed ? currentStatus : undefined;

/** While there is no way out, nothing is known of what lies there. A closed notice changes nothing about that. */
export const selectIsCutOff = ({ currentStatus }: NetworkStatusState): boolean =>
  currentStatus?.state === 'offline';

const LOOK_AGAIN_MS = 60_000;

/**
 * Hears what the host finds out by itself, and looks whenever this computer joins or leaves a network, or is in none at
 * the start. The host tells of trouble only, and not of its end: for as long as there is some, this looks again. The
 * returned function ends it.
 */
export function followNetwork(): () => void {
  const { runCheck, setStatus } = useNetworkStatusStore.getState();
  const look = () => void runCheck();
  const endEvents = host().ipc.on(IPC_CHANNELS.NETWORK_STATUS_CHANGED, setStatus);
  addEventListener('online', look);
  addEventListener('offline', look);
  if (!navigator.onLine) look();
  const timer = setInterval(() => {
    const { currentStatus, isChecking } = useNetworkStatusStore.getState();
    if (currentStatus && currentStatus.state !== 'online' && !isChecking) look();
  }, LOOK_AGAIN_MS);
  return () => {
    endEvents();
    removeEventListener('online', look);
    removeEventListener('offline', look);
    clearInterval(timer);
  };
}
