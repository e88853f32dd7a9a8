import { expect, test } from 'vitest';
import { newJars } from './jar-files';

const named = (names: string) => names.split(' ').map((name) => ({ name }));

test.each([
  ['a.JAR b.txt', 'old.jar', 'a.JAR'],
  ['a.jar A.jar c.jar', 'old.jar', 'a.jar c.jar'],
  ['OLD.jar', 'old.jar', ''],
])('of %s, where %s is listed, %s is taken', (given, listed, taken) => {
  const jars = newJars(named(given), named(listed));
  expect(jars.map(({ name }) => name).join(' ')).toBe(taken);
});
