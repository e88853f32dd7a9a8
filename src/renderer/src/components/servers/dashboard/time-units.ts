import { useTranslation } from '../../../locales/useTranslation';

/** In what the intervals of backups and tasks are counted. */
const TIME_UNITS = {
  minutes: 'backups.unitMinutes',
  hours: 'backups.unitHours',
  days: 'backups.unitDays',
} as const;
export type TimeUnit = keyof typeof TIME_UNITS;

const IN_ORDER = ['minutes', 'hours', 'days'] as const;

export function useTimeUnits() {
  const { t } = useTranslation('dashboard');
  return {
    /** For a Select. */
    unitOptions: IN_ORDER.map((value) => ({ value, label: t(TIME_UNITS[value]) })),
    /** A unit as it stands in a sentence: "2 hours", "1 hour". */
    unitText(unit: TimeUnit, amount: number): string {
      const several = t(TIME_UNITS[unit]).toLowerCase();
      // In English and in Spanish, one of them has no "s" at its end.
      return amount === 1 ? several.replace(/s$/, '') : several;
    },
  };
}
