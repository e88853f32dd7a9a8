import { useTranslation } from '../../../locales/useTranslation';

/** The units for the intervals of backups and tasks. */
const TIME_UNITS = {
  minutes: { label: 'backups.unitMinutes', interval: 'backups.minutes' },
  hours: { label: 'backups.unitHours', interval: 'backups.hours' },
  days: { label: 'backups.unitDays', interval: 'backups.days' },
} as const;
export type TimeUnit = keyof typeof TIME_UNITS;

const IN_ORDER = ['minutes', 'hours', 'days'] as const;

export function useTimeUnits() {
  const { t } = useTranslation('dashboard');
  return {
    /** The options of a Select. */
    unitOptions: IN_ORDER.map((value) => ({ value, label: t(TIME_UNITS[value].label) })),
    /** The interval as text: "2 hours", "1 hour". */
    intervalText: (count: number, unit: TimeUnit): string => t(TIME_UNITS[unit].interval, { count }),
  };
}
