import { expect, test } from 'vitest';
import { hitsOtherElement } from './ignore-misdirected-double-clicks';

/** The few members of an element that the rule reads. */
const element = (...inner: readonly Element[]) =>
  ({ contains: (other: Element) => inner.includes(other) }) as unknown as Element;
const icon = element();
const button = element(icon);
const below = element();
/**
 * Presses lie at the same point unless x is given: 140 is 40 pixels away, past the limit of 8.
 */
const press = (control: Element | null, time: number, x = 100) => ({ control, time, x, y: 50 });

// A third argument is the system's click count, which overrides time and distance: 800 ms with
// count 2 is ignored, 150 ms with count 1 is not.
test.each<[string, Parameters<typeof hitsOtherElement>, boolean]>([
  ['on an element that has just appeared', [press(button, 0), press(below, 150)], true],
  ['on the same control', [press(button, 0), press(button, 150)], false],
  ['on an icon in the same control', [press(button, 0), press(icon, 150)], false],
  ['at another place', [press(button, 0), press(below, 150, 140)], false],
  ['long after the first one', [press(button, 0), press(below, 800)], false],
  ['that the system counts as a double click', [press(button, 0), press(below, 800), 2], true],
  ['that the system counts as a new click', [press(button, 0), press(below, 150), 1], false],
  ['without a first one', [undefined, press(below, 150), 2], false],
])('ignores a second press only on another element: a press %s', (_case, presses, isIgnored) => {
  expect(hitsOtherElement(...presses)).toBe(isIgnored);
});
