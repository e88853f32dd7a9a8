/*
 * Provides the theme to the components below it. The stored choice is read once at the start, and
 * every later change goes through `setTheme`, which writes storage and state together; the class
 * on the root element then follows from the state.
 */
import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useLayoutEffect,
  useMemo,
  useState,
} from 'react';
import { readLocal, writeLocal } from '../../lib/localStore';
import { THEME_CLASSES, type Theme, themeClass, themeFromStorage } from './themes';

interface ThemeValue {
  readonly theme: Theme;
  readonly setTheme: (theme: Theme) => void;
}

/**
 * Outside a provider, components see the system theme and their changes have no effect.
 */
export const ThemeProviderContext = createContext<ThemeValue>({ theme: 'system', setTheme: () => {} });

export const useTheme = (): ThemeValue => useContext(ThemeProviderContext);

interface Props {
  readonly defaultTheme: Theme;
  readonly storageKey: string;
  readonly children: ReactNode;
}

/** Holds the chosen theme, keeps it in local storage and puts its class on the document. */
export function ThemeProvider({ defaultTheme, storageKey, children }: Props) {
  // On the first start the default is stored too, so a different default later does not change the
  // theme of this user.
  const [theme, setCurrent] = useState(() => {
    const stored = readLocal(storageKey);
    if (!stored) writeLocal(storageKey, defaultTheme);
    return themeFromStorage(stored, defaultTheme);
  });

  // A layout effect runs before the browser paints, so the old colours do not flash.
  useLayoutEffect(() => {
    const { classList } = document.documentElement;
    // All theme classes go first, or the previous theme's class would stay beside the new one.
    classList.remove(...THEME_CLASSES);
    classList.add(themeClass(theme, matchMedia('(prefers-color-scheme: dark)').matches));
  }, [theme]);

  const setTheme = useCallback(
    (next: Theme) => {
      writeLocal(storageKey, next);
      setCurrent(next);
    },
    [storageKey],
  );

  const value = useMemo(() => ({ theme, setTheme }), [theme, setTheme]);
  return <ThemeProviderContext value={value}>{children}</ThemeProviderContext>;
}
