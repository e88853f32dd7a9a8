import { RadioGroup } from 'radix-ui';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { useSeasonalUnlocked } from '../theme/seasonal-unlock';
import { seasonOfTheme } from '../theme/seasons';
import { useTheme } from '../theme/ThemeProvider';
import type { Theme, ThemeClass } from '../theme/themes';

const THEMES = [
  { theme: 'quorl', name: 'theme.classicQuorl' },
  { theme: 'light', name: 'theme.light' },
  { theme: 'dark', name: 'theme.dark' },
  { theme: 'halloween-light', name: 'theme.halloweenLight' },
  { theme: 'halloween-dark', name: 'theme.halloweenDark' },
  { theme: 'xmas-light', name: 'theme.christmasLight' },
  { theme: 'xmas-dark', name: 'theme.christmasDark' },
  { theme: 'catppuccin-mocha', name: 'theme.catppuccinMocha' },
  { theme: 'system', name: 'theme.systemTheme' },
] as const satisfies readonly { readonly theme: Theme; readonly name: string }[];

/** The themes of a season are offered in their month, and all year once the user has found out how. */
function isOffered(theme: Theme, isUnlocked: boolean): boolean {
  const season = seasonOfTheme(theme);
  if (season) return isUnlocked || season.month === new Date().getMonth();
  return theme !== 'catppuccin-mocha';
}

/** A theme as a small window in its own colours. */
function Preview({ theme, className }: { readonly theme: ThemeClass; readonly className?: string }) {
  return (
    <span className={cx(theme, 'flex h-full flex-1 gap-1 bg-background p-1.5', className)}>
      <span className="w-1 rounded-xs bg-accent" />
      <span className="flex-1 rounded-xs bg-card" />
    </span>
  );
}

export function ThemePicker() {
  const { t } = useTranslation('settings');
  const { theme: current, setTheme } = useTheme();
  const isUnlocked = useSeasonalUnlocked();
  const offered = THEMES.filter(({ theme }) => theme === current || isOffered(theme, isUnlocked));
  return (
    <RadioGroup.Root
      aria-label={t('theme.title')}
      value={current}
      onValueChange={(chosen) => {
        const option = offered.find(({ theme }) => theme === chosen);
        if (option) setTheme(option.theme);
      }}
      orientation="horizontal"
      className="grid grid-cols-4 gap-2"
    >
      {offered.map(({ theme, name }) => (
        <RadioGroup.Item
          key={theme}
          value={theme}
          className="group flex min-w-0 flex-col gap-1.5 rounded-lg text-xs text-muted transition-colors hover:text-text aria-checked:text-text"
        >
          <span className="flex h-11 w-full overflow-hidden rounded-lg border-2 border-line-strong transition-colors group-aria-checked:border-accent">
            {theme === 'system' ? (
              <>
                <Preview theme="dark" />
                <Preview theme="light" />
              </>
            ) : (
              <Preview theme={theme} />
            )}
          </span>
          <span className="w-full leading-tight">{t(name)}</span>
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
