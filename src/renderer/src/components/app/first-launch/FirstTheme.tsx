/*
 * Draws a row of four theme previews as one radio group. It keeps no state: the parent passes the
 * chosen theme in `value` and receives a new one through `onValueChange`. Radix reports the choice
 * as a plain string, so `isTheme` narrows it to `Theme` before it is passed on.
 */
import { RadioGroup } from 'radix-ui';
import { useTranslation } from '../../../locales/useTranslation';
import { isTheme, type Theme } from '../../ui/theme/themes';
import { ThemePreview } from '../settings/ThemePicker';

/**
 * Pairs of a theme and the translation key of its name, in display order. `as const` keeps both as
 * literal types; the grid has four columns, one for each pair.
 */
const THEMES = [
  ['quorl', 'firstLaunch.themeQuorl'],
  ['dark', 'firstLaunch.themeDark'],
  ['light', 'firstLaunch.themeLight'],
  ['system', 'firstLaunch.themeSystem'],
] as const;

interface Props {
  readonly value: Theme;
  readonly onValueChange: (theme: Theme) => void;
}

/** The themes offered to new users. A chosen theme applies at once. */
export function FirstTheme({ value, onValueChange }: Props) {
  const { t } = useTranslation('setup');
  return (
    <RadioGroup.Root
      aria-label={t('firstLaunch.theme')}
      value={value}
      onValueChange={(chosen) => isTheme(chosen) && onValueChange(chosen)}
      orientation="horizontal"
      className="grid grid-cols-4 gap-2"
    >
      {THEMES.map(([theme, name]) => (
        <RadioGroup.Item
          key={theme}
          value={theme}
          className="group flex min-w-0 flex-col gap-1.5 rounded-lg text-xs text-muted transition-colors hover:text-text aria-checked:text-text"
        >
          <span className="flex h-11 w-full overflow-hidden rounded-lg border-2 border-line-strong transition-colors group-aria-checked:border-accent">
            <ThemePreview theme={theme} />
          </span>
          <span className="w-full leading-tight">{t(name)}</span>
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
