import { create } from 'zustand';

export type ShortcutHandler = (event: KeyboardEvent) => void;

interface Registered {
  readonly handler: ShortcutHandler;
  /** The kind of screen that registered the handler. */
  readonly scope: string;
}

interface ShortcutsState {
  /** By shortcut id; the latest registration counts. */
  readonly handlers: ReadonlyMap<string, Registered>;
  readonly isReferenceModalOpen: boolean;
  readonly registerHandler: (actionId: string, handler: ShortcutHandler, scope?: string) => void;
  readonly unregisterHandler: (actionId: string) => void;
  readonly setReferenceModalOpen: (open: boolean) => void;
  readonly toggleReferenceModal: () => void;
}

/** The shortcut handlers of the current screen. Screens register through `useRegisterShortcut`. */
export const useShortcutsStore = create<ShortcutsState>()((set) => ({
  handlers: new Map(),
  isReferenceModalOpen: false,
  registerHandler: (actionId, handler, scope = 'global') =>
    set(({ handlers }) => ({ handlers: new Map(handlers).set(actionId, { handler, scope }) })),
  unregisterHandler: (actionId) =>
    set(({ handlers }) => ({ handlers: new Map([...handlers].filter(([id]) => id !== actionId)) })),
  setReferenceModalOpen: (isReferenceModalOpen) => set({ isReferenceModalOpen }),
  toggleReferenceModal: () => set((state) => ({ isReferenceModalOpen: !state.isReferenceModalOpen })),
}));
