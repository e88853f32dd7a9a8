import { create } from 'zustand';
import { changesServerType, changeWizardConfig, getInitialServerConfig } from '#shared/rules/wizard-config';
import type { WizardConfig, WizardConfigChange, WizardStepId } from '#shared/types/wizard-config';
import { useUserPreferencesGlobalStore } from './useUserPreferencesGlobalStore';
import { useVersionSelectorStore } from './useVersionSelectorStore';
import { useWorldSetupStore } from './useWorldSetupStore';

interface ServerConfigState {
  /** Each change creates a new record, so that earlier ones stay as they were. */
  readonly config: WizardConfig;
  readonly currentStep: WizardStepId;
  /**
   * Changes whenever the user chooses another kind of server, so that late results for an earlier choice are
   * ignored.
   */
  readonly attempt: number;
  /** The Java that the user last chose, also used for the next servers. */
  readonly javaByHand?: Pick<WizardConfig, 'javaPath' | 'javaMajorVersion'>;
  readonly updateConfig: (change: WizardConfigChange) => void;
  readonly setStep: (step: WizardStepId) => void;
  readonly reset: () => void;
  /** Continues with the choices of a failed creation. */
  readonly reopen: (config: WizardConfig) => void;
}

const initialConfig = () =>
  getInitialServerConfig(useUserPreferencesGlobalStore.getState().defaultServerDirectory);

function resetVersionAndWorldChoice(): void {
  useVersionSelectorStore.getState().reset();
  useWorldSetupStore.getState().reset();
}

/**
 * The server being set up in the wizard, and the wizard's current page. Both are kept while other screens are
 * open.
 */
export const useServerConfigStore = create<ServerConfigState>()((set, get) => ({
  config: initialConfig(),
  currentStep: 'flavor',
  attempt: 0,
  updateConfig: (change) => {
    const { config, attempt } = get();
    const isOtherKind = changesServerType(config, change);
    if (isOtherKind) resetVersionAndWorldChoice();
    set({ config: changeWizardConfig(config, change), attempt: isOtherKind ? attempt + 1 : attempt });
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
    resetVersionAndWorldChoice();
  },
  reopen: (config) => {
    get().reset();
    set({ config: { ...initialConfig(), ...config }, currentStep: 'review' });
    const { selectedMinecraftVersion: version, importedWorld } = config;
    if (version) useVersionSelectorStore.getState().setVersionByHand(version);
    if (importedWorld) useWorldSetupStore.getState().setSelectedTab('import');
  },
}));
