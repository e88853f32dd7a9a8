/*
 * Holds the kind of server selected in the wizard, or null before a choice and after a reset;
 * setting a type replaces the previous one and touches nothing else.
 */
import { create } from 'zustand';
import type { ServerType } from '#shared/types/server-record';

/** What the wizard offers to create. */
export type WizardServerType = ServerType | 'modpack';

interface FlavorSelectionState {
  readonly selectedType: WizardServerType | null;
  readonly setSelectedType: (selectedType: WizardServerType | null) => void;
  readonly reset: () => void;
}

export const useFlavorSelectionStore = create<FlavorSelectionState>()((set) => ({
  selectedType: null,
  setSelectedType: (selectedType) => set({ selectedType }),
  reset: () => set({ selectedType: null }),
}));
