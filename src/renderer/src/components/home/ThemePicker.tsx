/*
 * Shows the themes as a horizontal row of radio buttons, each drawn as a miniature of the theme it
 * selects. The theme provider owns the choice: the picker reads the current theme from it and
 * hands a new one back, keeping no state of its own.
 */
import { RadioGroup } from 'radix-ui';
import { cx } from '../../lib/cx';
import { useTranslation } from '../../locales/useTranslation';
import { useTheme } from '../theme/ThemeProvider';
import type { Theme, ThemeClass } from '../theme/themes';
import { useField } from '../ui/fieldContext';
import { Tooltip } from '../ui/Tooltip';

/**
 * `satisfies` makes a theme without a name a type error, while `as const` keeps the exact
 * translation keys for `t`.
 */
const NAMES = {
  quorl: 'theme.classicQuorl',
  light: 'theme.light',
  dark: 'theme.dark',
  'halloween-light': 'theme.halloweenLight',
  'halloween-dark': 'theme.halloweenDark',
  'xmas-light': 'theme.christmasLight',
  'xmas-dark': 'theme.christmasDark',
  'catppuccin-mocha': 'theme.catppuccinMocha',
  system: 'theme.systemTheme',
} as const satisfies Record<Theme, string>;

const ALWAYS_OFFERED: readonly Theme[] = ['quorl', 'light', 'dark', 'system'];

/** A theme as a small window in its own colours. */
function Preview({ theme, className }: { readonly theme: ThemeClass; readonly className?: string }) {
  return (
    <span className={cx(theme, 'flex h-full flex-1 gap-1 bg-background p-1', className)}>
      <span className="w-1 rounded-xs bg-accent" />
      <span className="flex-1 rounded-xs bg-card" />
    </span>
  );
}

export function ThemePicker() {
  const { t } = useTranslation('settings');
  const { theme: current, setTheme } = useTheme();
  // A current theme outside the fixed four is added as a fifth, so the group can show it as
  // checked. With 'xmas-dark' active there are five buttons, and after 'light' is picked only four
  // remain.
  const offered = ALWAYS_OFFERED.includes(current) ? ALWAYS_OFFERED : [...ALWAYS_OFFERED, current];
  return (
    <RadioGroup.Root
      {...useField()}
      value={current}
      onValueChange={(chosen) => {
        // The radio group reports a plain string, and looking it up among the offered values gives
        // a `Theme` back without a cast.
        const theme = offered.find((candidate) => candidate === chosen);
        if (theme) setTheme(theme);
      }}
      orientation="horizontal"
      className="flex gap-2"
    >
      {offered.map((theme) => (
        <Tooltip key={theme} text={t(NAMES[theme])}>
          <RadioGroup.Item
            value={theme}
            aria-label={t(NAMES[theme])}
            className="flex h-8 w-11 overflow-hidden rounded-lg border-2 border-line-strong transition-colors aria-checked:border-accent"
          >
            {theme === 'system' ? (
              <>
                <Preview theme="dark" />
                <Preview theme="light" />
              </>
            ) : (
              <Preview theme={theme} />
            )}
          </RadioGroup.Item>
        </Tooltip>
      ))}
    </RadioGroup.Root>
  );
}
