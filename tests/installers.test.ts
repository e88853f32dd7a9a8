import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { extractZip } from '#node/archive';
import { runProgram } from '#node/processes';
import { packMac } from '../scripts/packaging/macos.mjs';
import { findInstallerMaker, packWindows } from '../scripts/packaging/windows.mjs';

let work: string;
/** A small one, in place of the real. */
let application: string;
beforeEach(() => {
  work = mkdtempSync(join(tmpdir(), 'installers-'));
  application = join(work, 'VezorIvarive');
  mkdirSync(join(application, 'node'), { recursive: true });
  writeFileSync(join(application, 'node', 'node.exe'), 'Node as its makers have signed it');
  writeFileSync(join(application, 'vezorivarive'), '#!/bin/sh\necho "started with $*"\n', { mode: 0o755 });
  writeFileSync(join(work, 'sign'), `#!/bin/sh\necho "$1" >> '${work}/signed'\n`, { mode: 0o755 });
  vi.stubEnv('VEZORIVARIVE_SIGNER', join(work, 'sign'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(work, { recursive: true });
});

const signed = () => readFileSync(join(work, 'signed'), 'utf8').trim().split('\n');

it.runIf(findInstallerMaker())(
  'makes an installer for Windows, and has every program in it signed',
  async () => {
    const file = join(work, 'VezorIvarive-setup.exe');
    // Uncompressed, it can be looked into.
    await packWindows({
      application,
      file,
      makensis: 'makensis',
      args: ['-X!pragma warning disable 8020', '-XSetCompressor /FINAL zlib', '-XSetCompress off'],
    });
    const launcher = join(application, 'VezorIvarive.exe');
    const [first, uninstaller, last, ...more] = signed();
    expect([first, last, more]).toEqual([launcher, file, []]);
    expect(basename(uninstaller ?? '')).toMatch(/\S/);
    const installer = readFileSync(file);
    expect(installer.includes('Node as its makers have signed it')).toBe(true);
    expect(installer.includes(readFileSync(launcher))).toBe(true);
    expect(installer.includes('requestedExecutionLevel level="asInvoker"')).toBe(true); // needs no administrator
  },
);

it.runIf(process.platform !== 'win32')(
  'makes a signed bundle for macOS that starts the application',
  async () => {
    const file = join(work, 'bundle.zip');
    await packMac({ application, file, work });
    expect(signed().map((path) => basename(path))).toEqual(['VezorIvarive.app']);
    await extractZip(file, join(work, 'Applications'));
    const program = join(work, 'Applications/VezorIvarive.app/Contents/MacOS/VezorIvarive');
    expect(await runProgram(program, ['--hidden', 'a b'])).toMatchObject({
      stdout: 'started with --hidden a b\n',
    });
  },
);
