import { Cron } from 'croner';

const leavesOutDays = (field = ''): boolean => /^[*?]/.test(field);

/**
 * The first instant after `after`, in local time, that a cron expression names: five fields (minute, hour, day of the
 * month, month, day of the week), or six with the seconds in front. Undefined when it cannot be read, or names none.
 */
export function nextCronRun(expression: string, after: number): number | undefined {
  const [day, , weekday] = expression.trim().split(/\s+/).slice(-3);
  try {
    const cron = new Cron(expression, {
      mode: '5-or-6-parts',
      sloppyRanges: true,
      // When both are given, either day will do. A step such as */2 gives none, it only leaves some out.
      domAndDow: leavesOutDays(day) || leavesOutDays(weekday),
    });
    return cron.nextRun(new Date(after))?.getTime();
  } catch {
    return undefined;
  }
}
