import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { startStandIns } from '../../../../sandbox/services-file';
import { connectivity } from '../../../../sandbox/stand-ins/connectivity';
import { javaVendor } from '../../../../sandbox/stand-ins/java-vendor';

type Vendor = Awaited<ReturnType<typeof javaVendor>>;

/** Starts the vendor's stand-in, and creates an empty managed folder for each test. */
export function setUpJava() {
  const folder = mkdtempSync(join(tmpdir(), 'java-test-'));
  const setup = { vendor: undefined as unknown as Vendor, dataDir: '', root: '' };
  let tests = 0;

  beforeAll(async () => {
    setup.vendor = await javaVendor();
    const stop = await startStandIns(setup.vendor, connectivity());
    vi.stubEnv('SANDBOX_HOSTS', setup.vendor.environment().SANDBOX_HOSTS);
    // A static import would load this module before the hook has set `SANDBOX_HOSTS`.
    await import(pathToFileURL('sandbox/https-transport.mjs').href);
    // Vitest calls the returned function after the last test.
    return stop;
  });
  beforeEach(async () => {
    tests += 1;
    setup.dataDir = join(folder, `data of ${tests}`);
    setup.root = join(setup.dataDir, 'java');
    mkdirSync(setup.root, { recursive: true });
    await setup.vendor.start();
    setup.vendor.behave();
    // Empties the existing array, so that a test counts only its own requests.
    setup.vendor.requests.length = 0;
    setup.vendor.options.describe = (entry) => entry;
  });
  afterAll(() => rmSync(folder, { recursive: true, force: true }));
  return setup;
}
