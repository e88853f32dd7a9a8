/*
 * Shows a birthday greeting at most once a year, using the stored year to recognise repeated calls
 * on the same day.
 */
import { toast } from 'sonner';
import { APP_BRANDING } from '../../../lib/branding';
import { triggerEasterEgg } from '../../../lib/easter-egg-events';
import { readLocal, writeLocal } from '../../../lib/local-store';

const FOUNDING_YEAR = 2025;
const CELEBRATED_KEY = 'vezorivarive-birthday-celebrated-year';

/**
 * `getMonth` starts at 0, so 7 is August.
 */
const isBirthday = (day: Date): boolean => day.getMonth() === 7 && day.getDate() === 20;

export function formatOrdinal(number: number): string {
  // The tens digit decides: 111 gives 11, then 1, hence "111th", while 21 gives 2 and becomes
  // "21st".
  const isTeen = Math.floor(number / 10) % 10 === 1;
  return number + ((!isTeen && ['', 'st', 'nd', 'rd'][number % 10]) || 'th');
}

/** Celebrates the application's birthday, once each year. */
export function celebrateBirthday(now: Date): void {
  const year = String(now.getFullYear());
  if (!isBirthday(now) || readLocal(CELEBRATED_KEY) === year) return;
  writeLocal(CELEBRATED_KEY, year);
  // The founding year itself would give 0, so it counts as 1.
  const years = Math.max(1, now.getFullYear() - FOUNDING_YEAR);
  triggerEasterEgg({ type: 'birthday', years });
  toast.success(`Happy ${formatOrdinal(years)} Birthday ${APP_BRANDING.NAME}! 🎂`, {
    description: `Celebrating ${APP_BRANDING.NAME} since August 20, ${FOUNDING_YEAR}!`,
  });
}
