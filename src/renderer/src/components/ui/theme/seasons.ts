import { readLocal, writeLocal } from '../../../lib/local-store';
import { DEFAULT_THEME, isTheme, type Theme } from './themes';

interface Season {
  readonly icon: 'halloween' | 'xmas';
  /** As in `Date`, starting at 0. */
  readonly month: number;
  readonly light: Theme;
  readonly dark: Theme;
  /** The storage key for the last year in which the season's theme was applied automatically. */
  readonly offeredKey: string;
}

const SEASONS: readonly Season[] = [
  {
    icon: 'halloween',
    month: 9,
    light: 'halloween-light',
    dark: 'halloween-dark',
    offeredKey: 'vezorivarive-halloween-migrated-year',
  },
  {
    icon: 'xmas',
    month: 11,
    light: 'xmas-light',
    dark: 'xmas-dark',
    offeredKey: 'vezorivarive-xmas-migrated-year',
  },
];

export const seasonOfTheme = (theme: string): Season | undefined =>
  SEASONS.find(({ light, dark }) => theme === light || theme === dark);

export const getSeasonalIconVariant = (theme: Theme): 'default' | Season['icon'] =>
  seasonOfTheme(theme)?.icon ?? 'default';

/** The stored theme, or the similar plain theme for a seasonal one outside its month. */
export function resolveSeasonalTheme(stored: string, now: Date): Theme {
  const season = seasonOfTheme(stored);
  if (season && season.month !== now.getMonth()) return stored === season.light ? 'light' : 'dark';
  return isTheme(stored) ? stored : DEFAULT_THEME;
}

function seasonalCounterpart({ light, dark }: Season, theme: Theme, prefersDark: boolean): Theme {
  if (theme === 'light') return light;
  if (theme === 'dark' || theme === 'quorl') return dark;
  if (theme === 'system') return prefersDark ? dark : light;
  return theme;
}

/**
 * The theme to use on a date. In its month, the seasonal theme replaces the stored one automatically, once a
 * year; a user who switches back keeps that choice until the next year.
 */
export function themeOfDay(stored: string, now: Date, prefersDark: boolean): Theme {
  const theme = resolveSeasonalTheme(stored, now);
  const season = SEASONS.find(({ month }) => month === now.getMonth());
  const year = String(now.getFullYear());
  if (!season || readLocal(season.offeredKey) === year) return theme;
  writeLocal(season.offeredKey, year);
  return seasonalCounterpart(season, theme, prefersDark);
}

/** The time until just after the next local midnight. */
export function msToNextDay(now: Date): number {
  const next = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1, 0, 0, 2);
  return Math.max(1000, next.getTime() - now.getTime());
}
