import { expect, test } from 'vitest';
import { hitsOtherElement } from './ignore-misdirected-double-clicks';

/** The few members of an element that the rule reads. */
const element = (...inner: readonly Element[]) =>
  ({ contains: (other: Element) => inner.includes(other) }) as unknown as Element;
const icon = element();
const button = element(icon);
const below = element();
const press = (control: Element | null, time: number, x = 100) => ({ control, time, x, y: 50 });

test.each<[string, Parameters<typeof hitsOtherElement>, boolean]>([
  ['on what came to light', [press(button, 0), press(below, 150)], true],
  ['on the same control', [press(button, 0), press(button, 150)], false],
  ['on a part of it', [press(button, 0), press(icon, 150)], false],
  ['somewhere else', [press(button, 0), press(below, 150, 140)], false],
  ['later', [press(button, 0), press(below, 800)], false],
  ['later, and the system takes both together', [press(button, 0), press(below, 800), 2], true],
  ['at once, and the system does not', [press(button, 0), press(below, 150), 1], false],
  ['with none before it', [undefined, press(below, 150), 2], false],
])('a press %s', (_case, presses, isFallen) => {
  expect(hitsOtherElement(...presses)).toBe(isFallen);
});
