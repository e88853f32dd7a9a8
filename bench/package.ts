import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { extract } from 'tar';
import { version } from '../package.json';
import { VirtualDisplay } from '../sandbox/display';
import { ownSystem } from '../scripts/packaging/systems.mjs';
import type { Figure } from './figure';
import { application } from './host';

const RUNS = 7;

/** The script finds its sources from its own location, so it cannot be bundled with the benchmarks. */
const packaging = (): Promise<typeof import('../scripts/package.mjs')> =>
  import(pathToFileURL(resolve('scripts/package.mjs')).href);

/** Compares the package that players download, including its own Node, with the checkout. */
export async function benchPackage(): Promise<readonly Figure[]> {
  const workDir = mkdtempSync(join(process.cwd(), 'dist', 'bench-package-'));
  const display = await VirtualDisplay.start();
  try {
    const { makePackages } = await packaging();
    const systems = [ownSystem()];
    if (!(await makePackages({ systems, out: workDir, kinds: ['folder'], say: () => {} })))
      throw new Error('There is no package to measure');
    await extract({ file: join(workDir, `VezorIvarive-${version}-${ownSystem()}.tar.gz`), cwd: workDir });
    const program = join(workDir, 'VezorIvarive', 'vezorivarive');
    await application(display, program); // warm-up: the first start after unpacking is slower
    const packaged: number[] = [];
    const checkout: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      checkout.push(await application(display));
      packaged.push(await application(display, program));
    }
    // Other load on the machine can only slow a start down, so the fastest one counts.
    const yardstickValue = Math.min(...checkout);
    return [
      {
        name: 'From the start of the installed package to the shown window',
        value: Math.min(...packaged),
        unit: 'ms',
        yardstick: 'the checkout',
        yardstickValue,
        limit: 1.1 * yardstickValue, // two runs of the same program differ by this much
      },
    ];
  } finally {
    await display.stop();
    await rm(workDir, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  }
}
