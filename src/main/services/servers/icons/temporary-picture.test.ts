/*
 * Saves two pictures in a row into a temporary folder of the test, and checks that the second
 * replaces the first and keeps its bytes.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { stubTemporaryFolder } from '#node/testing/machine';
import { saveTemporaryPicture } from './temporary-picture';

test('saves the last picture of the window unchanged', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vezorivarive-pictures-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  stubTemporaryFolder(folder);
  vi.stubEnv('TEMP', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  // Passing through JSON turns the byte array into a plain object such as {"0":1,"1":2}, and the
  // function must accept that form.
  const sent = (bytes: readonly number[]) => JSON.parse(JSON.stringify(Uint8Array.from(bytes)));
  const first = await saveTemporaryPicture(sent([1, 2]));
  // Bytes such as 137 and 255 would not survive being written as text.
  const second = await saveTemporaryPicture(sent([137, 80, 0, 255]));
  expect([existsSync(first), dirname(second), [...readFileSync(second)]]).toEqual([
    false,
    folder,
    [137, 80, 0, 255],
  ]);
});
