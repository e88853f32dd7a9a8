/*
 * Connects the window's keydown events to the shortcut rules. Each event is turned into a KeyPress
 * together with the current focus, open layers and state of the terms, and shortcutOf then picks
 * an action that has a handler. Handlers come from the shortcuts store first and from the built-in
 * table second. Both are looked up at the moment of the key press, so one listener serves for as
 * long as the hook is mounted.
 */
import { useEffect } from 'react';
import { openDialog } from '../../../lib/dialog-events';
import { isScreenCovered } from '../../../lib/open-layer';
import { isMacPlatform } from '../../../lib/platform';
import { type ShortcutHandler, useShortcutsStore } from '../../../stores/useShortcutsStore';
import { useUserPreferencesGlobalStore } from '../../../stores/useUserPreferencesGlobalStore';
import { type Focus, type KeyPress, shortcutOf } from './key-rules';

/** The default actions, used when the current screen has no handler. */
const BUILT_IN: Readonly<Record<string, ShortcutHandler>> = {
  'modal.reference': () => useShortcutsStore.getState().toggleReferenceModal(),
  'global.settings': () => openDialog('settings'),
  'global.help': () => openDialog('help'),
  'global.diagnostics': () => openDialog('diagnostics'),
  'global.upload-app-logs': () => openDialog('upload-app-logs'),
};

/**
 * A handler registered by a screen wins over the built-in one. An id found in neither gives
 * undefined, which makes shortcutOf try the next action or rule.
 */
const handlerOf = (actionId: string): ShortcutHandler | undefined =>
  useShortcutsStore.getState().handlers.get(actionId)?.handler ?? BUILT_IN[actionId];

/**
 * The prefix match on "menuitem" also covers menuitemcheckbox and menuitemradio.
 */
const TAKES_ARROWS =
  '[role="radio"], [role="slider"], [role="tab"], [role="combobox"], [role="option"], [role^="menuitem"], [aria-haspopup]';

function currentFocus(): Focus {
  const element = document.activeElement;
  if (!(element instanceof HTMLElement)) return 'none';
  // Text is tested before the roles, so an input with role="combobox" counts as text and not as a
  // choice.
  if (element.isContentEditable || element.matches('input, textarea, select')) return 'text';
  if (element.matches(TAKES_ARROWS)) return 'choice';
  // The page body has a tabIndex of -1, so it counts as "none" when nothing else has the focus,
  // and Enter can then open a server.
  return element.tabIndex >= 0 ? 'control' : 'none';
}

function keyPressOf(event: KeyboardEvent, isMac: boolean): KeyPress {
  const { key, code, altKey: alt, shiftKey: shift, repeat } = event;
  const primary = isMac ? event.metaKey : event.ctrlKey;
  // Only an explicit false counts as pending; a value that is not set does not block the
  // shortcuts.
  const hasPendingTerms = useUserPreferencesGlobalStore.getState().initialSetupCompleted === false;
  const windowState = { focus: currentFocus(), isCovered: isScreenCovered(), hasPendingTerms };
  return { key, code, primary, alt, shift, repeat, ...windowState };
}

/** AltGr, or Option on a Mac, types characters such as "@" and "#" on many keyboards. */
const typesCharacter = (event: KeyboardEvent, isMac: boolean): boolean =>
  event.getModifierState('AltGraph') ||
  (isMac && event.altKey && !event.metaKey && currentFocus() === 'text');

/** Captures key presses before the focused element, and runs their shortcut on the current screen. */
export function useGlobalKeyboardShortcuts(): void {
  useEffect(() => {
    const isMac = isMacPlatform();
    const onKeyDown = (event: KeyboardEvent) => {
      // Returning before preventDefault lets the character reach the text field.
      if (typesCharacter(event, isMac)) return;
      const shortcut = shortcutOf(keyPressOf(event, isMac), (actionId) => handlerOf(actionId) !== undefined);
      if (!shortcut) return;
      // This also runs for "suppressed", so a held Ctrl+R does not fall through to the browser's
      // reload.
      event.preventDefault();
      if (shortcut !== 'suppressed') handlerOf(shortcut.actionId)?.(event);
    };
    // The capture flag must be the same in both calls, or the listener would stay after
    // unmounting.
    addEventListener('keydown', onKeyDown, true);
    return () => removeEventListener('keydown', onKeyDown, true);
  }, []);
}
