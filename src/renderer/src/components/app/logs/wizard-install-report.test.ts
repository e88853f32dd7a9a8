/*
 * Checks the part of the report that needs no details of the computer, with a fixed configuration
 * and time. One case passes an installation that has failed, the other passes none, as before a
 * creation starts.
 */
import { expect, it } from 'vitest';
import type { WizardConfig } from '#shared/types/wizard-config';
import { createInitialInstallState, failed } from '../../../stores/install-state';
import { installReport } from './wizard-install-report';

const CONFIG: WizardConfig = {
  ...{ serverType: 'fabric', serverName: 'Cove', selectedMinecraftVersion: '1.21.4' },
  ...{ serverDirectory: '/srv/cove', ram: 4, javaPath: '' },
};
/**
 * The start of the epoch, so the line with the time can be compared exactly.
 */
const NOW = new Date(0);

it('contains the configuration, the progress and the failure', () => {
  const [disk, port] = ['disk_full', 'port_conflict'].map((category) => ({
    category,
    title: `Title of ${category}`,
    description: 'Free some space.',
  }));
  // Tells the type checker that both entries exist, since destructuring a mapped array may give
  // undefined.
  if (!disk || !port) throw new Error('Two were made');
  // Two descriptions are given because the report lists all diagnoses only from two on.
  const install = failed(createInitialInstallState('id-1', CONFIG), {
    message: 'It did not work',
    errorInfo: {
      ...{ categories: [], matchedLines: ['No space left'], primaryCategory: 'disk_full' },
      ...{ title: disk.title, description: disk.description, descriptions: [disk, port] },
    },
  });
  const lines = installReport({ config: CONFIG, install }, NOW).split('\n');
  expect(lines).toEqual(
    expect.arrayContaining([
      '- **Report Generated**: 1970-01-01T00:00:00.000Z',
      '- **Server ID**: `id-1`',
      '- **Server Type / Flavor**: `fabric`',
      '- **Failed State**: Yes',
      '- **Selected Mods**: None',
      '- Step 1: **[ERROR]** Preparing server files - Server setup failed',
      '- **Error**: It did not work',
      '  > No space left',
      '  - **Title of port_conflict** (`port_conflict`): Free some space.',
    ]),
  );
  // A value below the minimum means that the user chose none.
  expect(lines.join()).not.toContain('RAM');
});

it('describes a creation that has not started', () => {
  // Without an install, the steps come from the defaults for the configuration and are all
  // waiting.
  const report = installReport({ config: CONFIG }, NOW);
  expect(report).toContain('`unassigned`');
  expect(report).toContain('- Step 3: **[WAITING]** Setting up Playit.gg tunnel');
  expect(report).not.toContain('## Error Details');
});
