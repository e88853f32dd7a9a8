import { useEffect, useRef } from 'react';
import { type ShortcutHandler, useShortcutsStore } from '../stores/useShortcutsStore';

/** Answers a keyboard shortcut while the screen is shown and `enabled`, always with the screen's newest handler. */
export function useRegisterShortcut(
  actionId: string,
  handler: ShortcutHandler,
  scope = 'global',
  enabled = true,
): void {
  const newest = useRef(handler);
  useEffect(() => {
    newest.current = handler;
  });
  useEffect(() => {
    if (!enabled) return;
    const { registerHandler, unregisterHandler } = useShortcutsStore.getState();
    registerHandler(actionId, (event) => newest.current(event), scope);
    return () => unregisterHandler(actionId);
  }, [actionId, scope, enabled]);
}
