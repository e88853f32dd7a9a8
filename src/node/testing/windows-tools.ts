import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';

export const POWERSHELL = 'System32/WindowsPowerShell/v1.0/powershell.exe';

/** Replaces tools of Windows by shell scripts that print recorded output, until the end of the test. */
export function installWindowsTools(scripts: Readonly<Record<string, string>>): void {
  const root = mkdtempSync(join(tmpdir(), 'windows-'));
  vi.stubEnv('SystemRoot', root);
  // The new folder comes first, so a script directly in it wins over an installed program of the
  // same name.
  vi.stubEnv('PATH', [root, process.env.PATH].join(delimiter));
  onTestFinished(() => {
    // This also reverts variables that the test has stubbed by itself.
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true, force: true });
  });
  for (const [path, script] of Object.entries(scripts)) {
    const file = join(root, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, `#!/bin/sh\n${script}`, { mode: 0o755 });
  }
}
