import { create } from 'zustand';

/** What this computer has to give. Memory in megabytes. */
export interface SystemInfo {
  readonly totalRam: number;
  readonly cpuCores: number;
  readonly availableRam: number;
}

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
