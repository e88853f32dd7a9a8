import { KeyboardShortcutsModal } from './KeyboardShortcutsModal';
import { useGlobalKeyboardShortcuts } from './useGlobalKeyboardShortcuts';

/** The keyboard of the whole window. Mounted once. */
export function GlobalShortcutsHandler() {
  useGlobalKeyboardShortcuts();
  return <KeyboardShortcutsModal />;
}
