import { useEffect } from 'react';
import { create } from 'zustand';
import type { SystemInfo } from '#shared/types/contract/app/system-info';
import { host } from '../lib/host';

interface PerformanceSettingsState {
  readonly systemInfo: SystemInfo;
  readonly setSystemInfo: (systemInfo: SystemInfo) => void;
  readonly reset: () => void;
}

/** A usual computer, until the real figures are known. */
const USUAL: SystemInfo = { totalRam: 16384, cpuCores: 8, availableRam: 12288 };

export const usePerformanceSettingsStore = create<PerformanceSettingsState>()((set) => ({
  systemInfo: USUAL,
  setSystemInfo: (systemInfo) => set({ systemInfo }),
  reset: () => set({ systemInfo: USUAL }),
}));

/** Learns what this computer has to give at the moment. Without an answer, what was known before counts. */
export async function readSystemInfo(): Promise<void> {
  try {
    usePerformanceSettingsStore.getState().setSystemInfo(await host().getSystemInfo());
  } catch (error) {
    console.error('[Window] This computer is not known:', error);
  }
}

/** The same for a screen where memory is given out: servers may have started or stopped since it was read last. */
export function useSystemInfo(): SystemInfo {
  useEffect(() => void readSystemInfo(), []);
  return usePerformanceSettingsStore((state) => state.systemInfo);
}
