import { create } from 'zustand';
import { changesServerType, changeWizardConfig, getInitialServerConfig } from '#shared/rules/wizard-config';
import type { WizardConfig, WizardConfigChange, WizardStepId } from '#shared/types/wizard-config';
import { useUserPreferencesGlobalStore } from './useUserPreferencesGlobalStore';
import { useVersionSelectorStore } from './useVersionSelectorStore';
import { useWorldSetupStore } from './useWorldSetupStore';

interface ServerConfigState {
  /** Each change makes a new record: whoever was handed one keeps it as it was. */
  readonly config: WizardConfig;
  readonly currentStep: WizardStepId;
  readonly updateConfig: (change: WizardConfigChange) => void;
  readonly setStep: (step: WizardStepId) => void;
  /** Begins a new server, with the Java of the one before. */
  readonly reset: () => void;
}

const initialConfig = () =>
  getInitialServerConfig(useUserPreferencesGlobalStore.getState().defaultServerDirectory);

function resetBesideConfig(): void {
  useVersionSelectorStore.getState().reset();
  useWorldSetupStore.getState().reset();
}

/** The server that the wizard is about, and where its user is. It lasts while other screens are shown. */
export const useServerConfigStore = create<ServerConfigState>()((set, get) => ({
  config: initialConfig(),
  currentStep: 'flavor',
  updateConfig: (change) => {
    const { config } = get();
    if (changesServerType(config, change)) resetBesideConfig();
    set({ config: changeWizardConfig(config, change) });
  },
  setStep: (currentStep) => set({ currentStep }),
  reset: () => {
    const { javaPath, javaMajorVersion } = get().config;
    set({ config: { ...initialConfig(), javaPath, javaMajorVersion }, currentStep: 'flavor' });
    resetBesideConfig();
  },
}));
