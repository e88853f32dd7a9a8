/*
 * Checks that a new version waits for as long as an installation of mods runs, and no longer.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { Host } from '../lifecycle/host';

// The test compiles most of the host.
vi.setConfig({ testTimeout: 120_000 });

it('a new version waits while mods are being installed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'update-workflow-'));
  process.argv.push(`--user-data=${folder}`);
  onTestFinished(() => {
    process.argv.pop();
    rmSync(folder, { recursive: true, force: true });
  });
  // Imported after the folder is among the arguments, so that the modules load with it.
  const { updateParts } = await import('./update');
  const { withInstallation } = await import('../services/servers/list');
  const { wouldInterrupt } = updateParts({ quit: () => {} } as unknown as Host);
  // The question is asked inside the installation, then again after it.
  expect(await withInstallation('a', wouldInterrupt)).toBe(true);
  expect(await wouldInterrupt()).toBe(false);
});
