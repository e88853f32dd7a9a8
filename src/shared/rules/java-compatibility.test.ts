/*
 * Checks which Java versions are reported for a game version and server type, including the
 * borders between ranges and input that cannot be judged.
 */
import { expect, test } from 'vitest';
import { COMPATIBLE_JAVA_VERSIONS_STRING, getJavaCompatibilityInfo, SUPPORTED } from './java-compatibility';

/**
 * Spread into a row, this fills both the versions and the notes, for combinations that get no
 * specific answer.
 */
const ANY = [SUPPORTED, 'Compatible with Java 8+.'] as const;

// `constructor` is a name that every plain object inherits, so it must not be taken for a known
// server type. An empty or missing version gives a list without 25.
test.each<[string | undefined, string | undefined, readonly number[], string?]>([
  ['1.21.4', 'Fabric', [21], 'Compatible with Java 21 only.'],
  ['1.21.4', undefined, [21]],
  ['1.21.4', 'bedrock', ...ANY],
  ['1.21.4', 'constructor', ...ANY],
  ['26.1', 'vanilla', [25], 'Requires Java 25.'],
  ['1.26.1-pre2', 'vanilla', [25]],
  ['1.26', 'vanilla', ...ANY],
  ['26.0', 'paper', [25]],
  ['26.1.2', 'quilt', [25]],
  ['1.20', 'forge', ...ANY],
  ['1.20.0', 'forge', ...ANY],
  ['1.20.1-pre1', 'forge', [17, 21], 'Compatible with Java 17 only.'],
  ['1.19', 'neoforge', ...ANY],
  ['1.20', 'neoforge', [17]],
  ['1.14.4', 'quilt', [8], 'Compatible with Java 8 only.'],
  ['1.16.6', 'quilt', ...ANY],
  ['1.17', 'fabric', [17, 21]],
  ['1.17.1', 'fabric', [17, 21]],
  ['1.16', 'fabric', [8, 11, 17]],
  ['1.15.2', 'fabric', [8, 11]],
  ['1.16.5', 'paper', [8, 11]],
  ['1.12', 'paper', [8, 11]],
  ['1.11.2', 'paper', [8], 'Compatible with Java 8 only.'],
  ['1.20.4', 'vanilla', [17, 21]],
  ['1.20.5-rc1', 'vanilla', [21]],
  ['1.21.11', 'vanilla', [21]],
  ['1.21.11.5', 'vanilla', [21]],
  ['1.21.12', 'vanilla', ...ANY],
  ['24w14a', 'vanilla', ...ANY],
  ['b1.7.3', 'vanilla', ...ANY],
  ['1.x', 'vanilla', ...ANY],
  ['', 'vanilla', [8, 11, 17, 21]],
  [undefined, 'vanilla', [8, 11, 17, 21]],
])('%s on %s runs with Java %j', (version, type, works_with, notes = expect.any(String)) => {
  // Rows without notes accept any text there, but the versions must match exactly and in order.
  expect(getJavaCompatibilityInfo(version, type)).toEqual({ works_with, notes });
});

test('the accepted versions are listed in a sentence', () => {
  expect(COMPATIBLE_JAVA_VERSIONS_STRING).toBe('8, 11, 16, 17, 21, or 25');
});
