export function isMacPlatform(): boolean {
  if (typeof window === 'undefined') return false;
  return /mac|iphone|ipod|ipad/i.test(navigator.platform || navigator.userAgent);
}

const MAC_SIGNS: Readonly<Record<string, string>> = { Ctrl: '⌘', Alt: '⌥', Shift: '⇧' };

/** "Ctrl+Shift+K" with the names of the keys on this platform. */
export const formatShortcutForPlatform = (keys: string, isMac = isMacPlatform()): string =>
  isMac ? keys.replace(/\b(Ctrl|Alt|Shift)\b/g, (key) => MAC_SIGNS[key] ?? key) : keys;
