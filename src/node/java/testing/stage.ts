import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { writeServicesFile } from '../../../../sandbox/services-file';
import { connectivity } from '../../../../sandbox/stand-ins/connectivity';
import { javaVendor } from '../../../../sandbox/stand-ins/java-vendor';

type Vendor = Awaited<ReturnType<typeof javaVendor>>;

/** Starts the vendor's stand-in, and creates an empty managed folder for each test. */
export function setJavaStage() {
  const folder = mkdtempSync(join(tmpdir(), 'java-test-'));
  const servicesFile = join(folder, 'services.json');
  const probes = connectivity();
  const stage = { vendor: undefined as unknown as Vendor, servicesFile, dataDir: '', root: '' };
  let tests = 0;

  beforeAll(async () => {
    stage.vendor = await javaVendor();
    await Promise.all([stage.vendor.start(), probes.start()]);
    writeServicesFile([stage.vendor, probes], servicesFile);
    vi.stubEnv('VEZORIVARIVE_SERVICES', servicesFile);
    vi.stubEnv('SANDBOX_HOSTS', stage.vendor.environment().SANDBOX_HOSTS);
    await import(pathToFileURL('sandbox/https-transport.mjs').href);
  });
  beforeEach(async () => {
    tests += 1;
    stage.dataDir = join(folder, `data of ${tests}`);
    stage.root = join(stage.dataDir, 'java');
    mkdirSync(stage.root, { recursive: true });
    await stage.vendor.start();
    stage.vendor.behave();
    // Emptying the array in place keeps the same array object for everyone who holds it.
    stage.vendor.requests.length = 0;
    stage.vendor.options.describe = (entry) => entry;
  });
  afterAll(async () => {
    await Promise.all([stage.vendor.stop(), probes.stop()]);
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });
  return stage;
}
