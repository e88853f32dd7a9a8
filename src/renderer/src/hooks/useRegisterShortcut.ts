import { useEffect, useRef } from 'react';
import { type ShortcutHandler, useShortcutsStore } from '../stores/useShortcutsStore';

/** Handles a keyboard shortcut while the component is mounted and `enabled`, with its latest handler. */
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
