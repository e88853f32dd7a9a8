/*
 * Runs `WindowsCounters` against shell scripts in place of the Windows tools, once with working
 * counters and once with the PowerShell fallback.
 */
import { expect, test } from 'vitest';
import { installWindowsTools, POWERSHELL } from '#node/testing/windows-tools';
import { WindowsCounters } from './windows-tools';

/**
 * Repeats one row until it is killed, in the order of ids, processor times and memory.
 */
const rows = (...values: readonly number[]) => `while sleep 0.05; do
  echo '"11/23/2025 18:04:07.112",${values.map((value) => `"${value}.000000"`).join(',')}'
done`;

test.each([
  ['the counters', rows(200, 300, 0, 800, 41943040, 1073741824), 'exit 1'],
  [
    'PowerShell, where the counters have other names,',
    'echo "Error: No valid counters."; exit 1',
    rows(300, 800, 1073741824),
  ],
])("%s report the game's usage until they are ended", async (_case, typeperf, powershell) => {
  installWindowsTools({ typeperf, [POWERSHELL]: powershell });
  const counters = new WindowsCounters(300, 'java');
  // Process 300 has 1073741824 bytes, which are 1024 megabytes. Its processor share depends on the
  // processors of the machine that runs the test.
  await expect.poll(() => counters.reading).toEqual({ cpuUsage: expect.any(Number), memoryUsage: 1024 });
  expect(counters.reading?.cpuUsage).toBeGreaterThan(0);
  counters.end();
});
