import { create } from 'zustand';
import type { SystemInfo } from '#shared/types/contract/app/system-info';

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
