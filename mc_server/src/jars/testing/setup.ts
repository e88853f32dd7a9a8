import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { startStandIns } from '../../../../sandbox/services-file';
import type { StandIn } from '../../../../sandbox/stand-in';
import { connectivity } from '../../../../sandbox/stand-ins/connectivity';
import { minecraft } from '../../../../sandbox/stand-ins/minecraft';
import { paper } from '../../../../sandbox/stand-ins/paper';
import { configure } from '../../configuration';

/** All files below a folder with their contents. */
export function tree(folder: string): Record<string, string> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  const paths = files.map((file) => join(file.parentPath, file.name)).sort();
  // Keys use forward slashes on Windows too. Contents are decoded as UTF-8, so bytes that are not
  // valid text don't survive.
  return Object.fromEntries(
    paths.map((path) => [relative(folder, path).replaceAll('\\', '/'), readFileSync(path, 'utf8')]),
  );
}

/** Writes files by their relative paths and returns the folder. */
export function put(folder: string, files: Record<string, string>): string {
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  }
  return folder;
}

/** Starts the catalogues on loopback, with further stand-ins if given, and creates an empty folder for each test. */
export function setUpJars(...further: readonly StandIn[]) {
  const root = mkdtempSync(join(tmpdir(), 'prepare-test-'));
  const standIns = { connectivity: connectivity(), minecraft: minecraft(), paper: paper() };
  const all = [...Object.values(standIns), ...further];
  // The hooks change this very object. Read its folders inside a test, since they are empty until
  // the first beforeEach.
  const setup = { ...standIns, folder: '', serverDir: '' };
  let tests = 0;

  beforeAll(() => {
    vi.spyOn(console, 'log').mockImplementation(() => {});
    vi.spyOn(console, 'error').mockImplementation(() => {});
    return startStandIns(...all);
  });
  beforeEach(() => {
    setup.folder = join(root, String(++tests));
    setup.serverDir = join(setup.folder, 'My server');
    mkdirSync(setup.serverDir, { recursive: true });
    // Code that asks config() for the server folder must find the one of the current test.
    configure({
      serverDir: setup.serverDir,
      authToken: '',
      port: 0,
      host: '127.0.0.1',
      dataDir: join(setup.folder, 'data'),
      javaPath: 'java',
    });
    for (const standIn of all) {
      standIn.behave();
      standIn.requests.length = 0;
    }
  });
  afterAll(() => rm(root, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));
  return setup;
}
