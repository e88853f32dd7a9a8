import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { extract } from 'tar';
import { version } from '../package.json';
import { VirtualDisplay } from '../sandbox/display';
import { makePackages } from '../scripts/package.mjs';
import { ownSystem } from '../scripts/packaging/systems.mjs';
import { type Figure, median } from './figure';
import { application } from './host';

const RUNS = 7;

/** What a player has downloaded, with the Node that comes with it, beside the checkout. */
export async function benchPackage(): Promise<readonly Figure[]> {
  const shop = mkdtempSync(join(process.cwd(), 'dist', 'bench-package-'));
  const display = await VirtualDisplay.start();
  try {
    const systems = [ownSystem()];
    if (!(await makePackages({ systems, out: shop, kinds: ['folder'], say: () => {} })))
      throw new Error('There is no package to measure');
    await extract({ file: join(shop, `VezorIvarive-${version}-${ownSystem()}.tar.gz`), cwd: shop });
    const program = join(shop, 'VezorIvarive', 'vezorivarive');
    await application(display, program); // nobody measures the first start after a download
    const packaged: number[] = [];
    const checkout: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      checkout.push(await application(display));
      packaged.push(await application(display, program));
    }
    const yardstickValue = median(checkout);
    return [
      {
        name: 'From the start of the installed package to the shown window',
        value: median(packaged),
        unit: 'ms',
        yardstick: 'the checkout',
        yardstickValue,
        limit: 1.1 * yardstickValue, // what two runs of the same differ by
      },
    ];
  } finally {
    await display.stop();
    await rm(shop, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  }
}
