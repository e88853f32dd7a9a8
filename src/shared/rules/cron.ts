interface Field {
  readonly from: number;
  readonly to: number;
  readonly names?: readonly string[];
}

const SECOND: Field = { from: 0, to: 59 };
const FIELDS: readonly Field[] = [
  { from: 0, to: 59 },
  { from: 0, to: 23 },
  { from: 1, to: 31 },
  {
    from: 1,
    to: 12,
    names: ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'],
  },
  { from: 0, to: 7, names: ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'] },
];
/** 29 February is away for eight years around 2100. */
const YEARS_AHEAD = 8;
const HOUR_MS = 3_600_000;

/** The values that a field such as "1-10/3,20" names; undefined when it is none. */
function readField(text: string, { from, to, names = [] }: Field): ReadonlySet<number> | undefined {
  const values = new Set<number>();
  const numberOf = (word: string) => {
    const named = names.indexOf(word.toLowerCase());
    return named >= 0 ? named + from : /^\d+$/.test(word) ? Number(word) : Number.NaN;
  };
  for (const part of text.split(',')) {
    const [, range = '', step] = /^([^/]+)(?:\/(\d+))?$/.exec(part) ?? [];
    const [first = '', last] = /^[*?]$/.test(range) ? [String(from), String(to)] : range.split('-');
    const begin = numberOf(first);
    const end = last === undefined ? (step ? to : begin) : numberOf(last);
    if (!(begin >= from && begin <= end && end <= to) || step === '0') return undefined;
    for (let value = begin; value <= end; value += Number(step ?? 1)) values.add(value);
  }
  return values;
}

/**
 * The first instant after `after`, in local time, that a cron expression names: five fields (minute, hour, day of the
 * month, month, day of the week), or six with the seconds in front. Undefined when it cannot be read, or names none.
 */
export function nextCronRun(expression: string, after: number): number | undefined {
  const words = expression.trim().split(/\s+/);
  const second = words.length === 6 ? readField(words.shift() ?? '', SECOND) : new Set([0]);
  const [minute, hour, day, month, weekday] = words.map((word, index) => {
    const field = FIELDS[index];
    return field && readField(word, field);
  });
  if (words.length !== FIELDS.length || !second || !minute || !hour || !day || !month || !weekday)
    return undefined;

  const isAny = (index: number) => /^[*?]/.test(words[index] ?? '');
  const isDay = (at: Date) => {
    const fitsDay = day.has(at.getDate());
    const fitsWeekday = weekday.has(at.getDay()) || (at.getDay() === 0 && weekday.has(7));
    // When both are given, either will do.
    return isAny(2) || isAny(4) ? fitsDay && fitsWeekday : fitsDay || fitsWeekday;
  };

  const at = new Date(after);
  const lastYear = at.getFullYear() + YEARS_AHEAD;
  const advance = (set: () => void) => {
    const before = at.getTime();
    set();
    // In the hour that comes twice in autumn, local times mean the first of the two.
    if (at.getTime() <= before) at.setTime(at.getTime() + HOUR_MS);
  };
  advance(() => at.setSeconds(at.getSeconds() + 1, 0));
  while (at.getFullYear() <= lastYear) {
    if (!month.has(at.getMonth() + 1)) {
      advance(() => {
        at.setMonth(at.getMonth() + 1, 1);
        at.setHours(0, 0, 0, 0);
      });
    } else if (!isDay(at)) {
      advance(() => {
        at.setDate(at.getDate() + 1);
        at.setHours(0, 0, 0, 0);
      });
    } else if (!hour.has(at.getHours())) advance(() => at.setHours(at.getHours() + 1, 0, 0, 0));
    else if (!minute.has(at.getMinutes())) advance(() => at.setMinutes(at.getMinutes() + 1, 0, 0));
    else if (!second.has(at.getSeconds())) advance(() => at.setSeconds(at.getSeconds() + 1, 0));
    else return at.getTime();
  }
  return undefined;
}
