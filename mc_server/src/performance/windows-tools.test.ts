import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

/* Replaces the Windows tools by scripts that print recorded output. */

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'windows-'));
  vi.stubEnv('SystemRoot', root);
  vi.stubEnv('PATH', `${root}:${process.env.PATH}`);
  vi.resetModules();
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true, force: true });
});

function install(path: string, script: string) {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, `#!/bin/sh\n${script}`, { mode: 0o755 });
}

const POWERSHELL = 'System32/WindowsPowerShell/v1.0/powershell.exe';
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
  install('typeperf', typeperf);
  install(POWERSHELL, powershell);
  const { WindowsCounters } = await import('./windows-tools');
  const counters = new WindowsCounters(300, 'java');
  await expect.poll(() => counters.reading).toEqual({ cpuUsage: expect.any(Number), memoryUsage: 1024 });
  expect(counters.reading?.cpuUsage).toBeGreaterThan(0);
  counters.end();
});
