import { useEffect } from 'react';
import { create } from 'zustand';
import type { SystemInfo } from '#shared/types/contract/app/system-info';
import { host } from '../lib/host';

interface PerformanceSettingsState {
  readonly systemInfo: SystemInfo;
  readonly setSystemInfo: (systemInfo: SystemInfo) => void;
  readonly reset: () => void;
}

/** An average computer, used until the real values are known. */
const DEFAULT_SYSTEM_INFO: SystemInfo = { totalRam: 16384, cpuCores: 8, availableRam: 12288 };

/** The memory and processor cores of this computer, which limit what a server can use. */
export const usePerformanceSettingsStore = create<PerformanceSettingsState>()((set) => ({
  systemInfo: DEFAULT_SYSTEM_INFO,
  setSystemInfo: (systemInfo) => set({ systemInfo }),
  reset: () => set({ systemInfo: DEFAULT_SYSTEM_INFO }),
}));

/** Reads the available memory and processor cores. After a failure the last values stay. */
export async function readSystemInfo(): Promise<void> {
  try {
    usePerformanceSettingsStore.getState().setSystemInfo(await host().getSystemInfo());
  } catch (error) {
    console.error('[Window] Could not read the memory and processors of this computer:', error);
  }
}

/**
 * The same for screens that assign memory: it reads the values again, since servers may have started or
 * stopped.
 */
export function useSystemInfo(isShown = true): SystemInfo {
  useEffect(() => {
    if (isShown) void readSystemInfo();
  }, [isShown]);
  return usePerformanceSettingsStore((state) => state.systemInfo);
}
