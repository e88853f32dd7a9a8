import { Cron } from 'croner';

const leavesOutDays = (field = ''): boolean => /^[*?]/.test(field);

/**
 * The next time after `after`, in local time, of a cron expression with five fields (minute, hour, day of the month,
 * month, day of the week), or six with seconds at the front. Undefined when the expression is invalid or never
 * matches.
 */
export function nextCronRun(expression: string, after: number): number | undefined {
  const [day, , weekday] = expression.trim().split(/\s+/).slice(-3);
  try {
    const cron = new Cron(expression, {
      mode: '5-or-6-parts',
      sloppyRanges: true,
      // When both fields name days, one match is sufficient. A step such as */2 only excludes days.
      domAndDow: leavesOutDays(day) || leavesOutDays(weekday),
    });
    return cron.nextRun(new Date(after))?.getTime();
  } catch {
    return undefined;
  }
}
