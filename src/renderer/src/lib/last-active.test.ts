/*
 * Checks the wording just below and exactly at the limits of a minute, an hour and a day, against
 * a fixed current time.
 */
import { expect, it } from 'vitest';
import { t, textsReady } from '../locales/i18n';
import type { Lookup } from '../locales/keys';
import { formatLastActive } from './last-active';

const HOUR = 3_600_000;

// Units are rounded down: 1000 hours are 41.67 days and read "41 days ago".
it.each([
  [-HOUR, 'Just now'],
  [59_999, 'Just now'],
  [60_000, '1 minute ago'],
  [HOUR - 1, '59 minutes ago'],
  [HOUR, '1 hour ago'],
  [24 * HOUR - 1, '23 hours ago'],
  [24 * HOUR, '1 day ago'],
  [1000 * HOUR, '41 days ago'],
])('calls %i ms ago "%s"', async (passed, text) => {
  await textsReady;
  // A text missing from the dashboard namespace would appear as its key and fail the comparison.
  const texts = (key: string, values?: object) => t(`dashboard:${key}`, { defaultValue: key, ...values });
  expect(formatLastActive(1e12 - passed, 1e12, texts as Lookup<'dashboard'>)).toBe(text);
});
