import { create } from 'zustand';
import type { NetworkDiagnosis } from '#shared/types/contract/network/reachability';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';

interface NetworkStatusState {
  /** The result of the latest network check. */
  readonly currentStatus: NetworkDiagnosis | null;
  /** The user has closed the banner. */
  readonly dismissed: boolean;
  readonly isChecking: boolean;
  readonly setStatus: (diagnosis: NetworkDiagnosis) => void;
  readonly dismissBanner: () => void;
  /** Checks the network again. Resolves with null when the check itself failed. */
  readonly runCheck: (targetHost?: string) => Promise<NetworkDiagnosis | null>;
}

/** A closed banner returns only when the result changes. */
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

/** The problem to show; undefined while the computer is online or the user has closed the banner. */
export const selectNetworkTrouble = ({
  currentStatus,
  dismissed,
}: NetworkStatusState): NetworkDiagnosis | undefined =>
  currentStatus && currentStatus.state !== 'online' && !dismissed ? currentStatus : undefined;

/**
 * Without internet access, the state of outside services is unknown. A closed banner does not change that.
 */
export const selectIsCutOff = ({ currentStatus }: NetworkStatusState): boolean =>
  currentStatus?.state === 'offline';

const LOOK_AGAIN_MS = 60_000;

/**
 * Receives the host's checks, and checks again when this computer joins or leaves a network, or is offline at
 * the start. The host reports only problems and not their end, so the window checks again until the problem
 * is over. The returned function stops that.
 */
export function followNetwork(): () => void {
  const { runCheck, setStatus } = useNetworkStatusStore.getState();
  const check = () => void runCheck();
  const endEvents = host().ipc.on(IPC_CHANNELS.NETWORK_STATUS_CHANGED, setStatus);
  addEventListener('online', check);
  addEventListener('offline', check);
  if (!navigator.onLine) check();
  const timer = setInterval(() => {
    const { currentStatus, isChecking } = useNetworkStatusStore.getState();
    if (currentStatus && currentStatus.state !== 'online' && !isChecking) check();
  }, LOOK_AGAIN_MS);
  return () => {
    endEvents();
    removeEventListener('online', check);
    removeEventListener('offline', check);
    clearInterval(timer);
  };
}
