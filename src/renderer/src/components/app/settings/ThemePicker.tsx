import { RadioGroup } from 'radix-ui';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { useField } from '../../ui/field-context';
import { Tooltip } from '../../ui/Tooltip';
import { useSeasonalUnlocked } from '../../ui/theme/seasonal-unlock';
import { seasonOfTheme } from '../../ui/theme/seasons';
import type { Theme, ThemeClass } from '../../ui/theme/themes';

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

/** Seasonal themes are offered in their month, and all year after the user has unlocked them. */
function isOffered(theme: Theme, isUnlocked: boolean): boolean {
  const season = seasonOfTheme(theme);
  if (season) return isUnlocked || season.month === new Date().getMonth();
  // A hidden theme, which the user turns on by typing a certain word in the search for servers.
  return theme !== 'catppuccin-mocha';
}

/** A small window in the colours of the theme. */
function Preview({ theme, className }: { readonly theme: ThemeClass; readonly className?: string }) {
  return (
    <span
      className={cx(
        theme,
        'flex h-full flex-1 gap-1 bg-background p-1 forced-color-adjust-none *:forced-color-adjust-none',
        className,
      )}
    >
      <span className="w-1 rounded-xs bg-accent" />
      <span className="flex-1 rounded-xs bg-card" />
    </span>
  );
}

/** The preview of a theme. The system theme shows both light and dark. */
export const ThemePreview = ({ theme }: { readonly theme: Theme }) =>
  theme === 'system' ? (
    <>
      <Preview theme="dark" />
      <Preview theme="light" />
    </>
  ) : (
    <Preview theme={theme} />
  );

interface Props {
  readonly value: Theme;
  readonly onValueChange: (theme: Theme) => void;
  readonly disabled?: boolean;
}

/** A row of theme previews to choose from. */
export function ThemePicker({ value, onValueChange, disabled }: Props) {
  const { t } = useTranslation('settings');
  const isUnlocked = useSeasonalUnlocked();
  const offered = THEMES.filter(({ theme }) => theme === value || isOffered(theme, isUnlocked));
  return (
    <RadioGroup.Root
      {...useField()}
      value={value}
      onValueChange={(chosen) => {
        const option = offered.find(({ theme }) => theme === chosen);
        if (option) onValueChange(option.theme);
      }}
      disabled={disabled}
      orientation="horizontal"
      className="flex flex-wrap justify-end gap-2"
    >
      {offered.map(({ theme, name }) => (
        <Tooltip key={theme} text={t(name)}>
          <RadioGroup.Item
            value={theme}
            aria-label={t(name)}
            className="flex h-8 w-11 overflow-hidden rounded-lg border-2 border-line-strong transition-colors aria-checked:border-accent disabled:opacity-45"
          >
            <ThemePreview theme={theme} />
          </RadioGroup.Item>
        </Tooltip>
      ))}
    </RadioGroup.Root>
  );
}
