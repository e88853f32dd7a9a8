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
  /** Another number for each new choice of what is made: what was begun for an earlier one comes too late. */
  readonly attempt: number;
  /** The Java that the user last chose by hand, for the servers that follow. */
  readonly javaByHand?: Pick<WizardConfig, 'javaPath' | 'javaMajorVersion'>;
  readonly updateConfig: (change: WizardConfigChange) => void;
  readonly setStep: (step: WizardStepId) => void;
  /** Begins a new server. */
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
  attempt: 0,
  updateConfig: (change) => {
    const { config, attempt } = get();
    const isOther = changesServerType(config, change);
    if (isOther) resetBesideConfig();
    set({ config: changeWizardConfig(config, change), attempt: isOther ? attempt + 1 : attempt });
  },
  setStep: (currentStep) => set({ currentStep }),
  reset: () => {
    const { config, attempt } = get();
    const { javaPath, javaMajorVersion } = config;
    const { isJavaByHand } = useVersionSelectorStore.getState();
    const javaByHand = isJavaByHand ? { javaPath, javaMajorVersion } : get().javaByHand;
    set({
      config: { ...initialConfig(), ...javaByHand },
      javaByHand,
      currentStep: 'flavor',
      attempt: attempt + 1,
    });
    resetBesideConfig();
  },
}));
