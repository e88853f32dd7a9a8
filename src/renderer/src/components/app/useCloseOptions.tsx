/*
 * Builds the two radio cards for what closing the window does. Both are returned with or without a
 * tray; its absence only changes the description of 'tray' and removes its help text.
 */
import { Minus, X } from 'lucide-react';
import type { CloseBehavior } from '#shared/types/preferences';
import { useTranslation } from '../../locales/useTranslation';
import type { CardRadioOption } from '../ui/CardRadioGroup';
import { useHasTray } from './useHasTray';

/** The options for closing the window that this desktop supports. */
export function useCloseOptions(): readonly CardRadioOption<CloseBehavior>[] {
  const { t } = useTranslation('common');
  // True until the host has answered, so the tray texts may appear first and change afterwards.
  const hasTray = useHasTray();
  return [
    {
      value: 'tray',
      icon: <Minus />,
      label: t('closeBehavior.trayTitle'),
      description: t(hasTray ? 'closeBehavior.trayDescription' : 'closeBehavior.noTrayDescription'),
      help: hasTray ? t('closeBehavior.trayTooltip') : undefined,
    },
    {
      value: 'quit',
      icon: <X />,
      label: t('closeBehavior.quitTitle'),
      description: t('closeBehavior.quitDescription'),
      help: t('closeBehavior.quitTooltip'),
    },
  ];
}
