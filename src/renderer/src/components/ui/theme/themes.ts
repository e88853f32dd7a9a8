export const THEME_CLASSES = [
  'light',
  'dark',
  'quorl',
  'halloween-light',
  'halloween-dark',
  'xmas-light',
  'xmas-dark',
  'catppuccin-mocha',
] as const;

export type ThemeClass = (typeof THEME_CLASSES)[number];
/** "system" has no colours of its own: it uses "light" or "dark", as the desktop prefers. */
export type Theme = ThemeClass | 'system';

export const DEFAULT_THEME = 'quorl' satisfies Theme;
export const THEME_STORAGE_KEY = 'vezorivarive-ui-theme';

export const isTheme = (value: string): value is Theme =>
  value === 'system' || (THEME_CLASSES as readonly string[]).includes(value);

export const themeClass = (theme: Theme, prefersDark: boolean): ThemeClass => {
  if (theme !== 'system') return theme;
  return prefersDark ? 'dark' : 'light';
};
