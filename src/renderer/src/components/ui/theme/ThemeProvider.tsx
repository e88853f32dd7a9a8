import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { readLocal, writeLocal } from '../../../lib/local-store';
import { celebrateBirthday } from './birthday';
import { getSeasonalIconVariant, msToNextDay, themeOfDay } from './seasons';
import { DEFAULT_THEME, isTheme, THEME_CLASSES, type Theme, themeClass } from './themes';

interface ThemeValue {
  readonly theme: Theme;
  readonly setTheme: (theme: Theme) => void;
}

const ThemeProviderContext = createContext<ThemeValue>({ theme: 'system', setTheme: () => {} });

export const useTheme = (): ThemeValue => useContext(ThemeProviderContext);

const prefersDark = (): boolean => matchMedia('(prefers-color-scheme: dark)').matches;

/** Shows the seasonal icon in the desktop's task bar and tray. */
async function showIconOf(theme: Theme): Promise<void> {
  try {
    await host().ipc.invoke(IPC_CHANNELS.SET_SEASONAL_ICON, { variant: getSeasonalIconVariant(theme) });
  } catch {
    // The window itself does not depend on the icon.
  }
}

interface Props {
  readonly defaultTheme: Theme;
  readonly storageKey: string;
  readonly children: ReactNode;
}

/**
 * Holds the chosen theme, stores it, replaces seasonal themes outside their month, and sets the class of the
 * document.
 */
export function ThemeProvider({ defaultTheme, storageKey, children }: Props) {
  const themeOfToday = useCallback(
    (chosen: string) => {
      const theme = themeOfDay(chosen, new Date(), prefersDark());
      // An unknown stored theme, such as one of a newer version, stays until the user chooses another.
      const isUnknown = !isTheme(chosen) && theme === DEFAULT_THEME;
      if (theme !== chosen && !isUnknown) writeLocal(storageKey, theme);
      return theme;
    },
    [storageKey],
  );

  const [theme, setCurrent] = useState(() => {
    const stored = readLocal(storageKey);
    if (!stored) writeLocal(storageKey, defaultTheme);
    return themeOfToday(stored || defaultTheme);
  });

  const current = useRef(theme);
  useLayoutEffect(() => {
    current.current = theme;
    const { classList } = document.documentElement;
    classList.remove(...THEME_CLASSES);
    classList.add(themeClass(theme, prefersDark()));
    void showIconOf(theme);
  }, [theme]);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    const waitForNextDay = () => {
      timer = setTimeout(() => {
        celebrateBirthday(new Date());
        setCurrent(themeOfToday(current.current));
        waitForNextDay();
      }, msToNextDay(new Date()));
    };
    waitForNextDay();
    return () => clearTimeout(timer);
  }, [themeOfToday]);

  useEffect(() => {
    // Gives the window time to appear.
    const timer = setTimeout(() => celebrateBirthday(new Date()), 1200);
    return () => clearTimeout(timer);
  }, []);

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
