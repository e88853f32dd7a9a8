/*
 * Builds the installers from a tiny application and checks what they contain, what gets signed and
 * what they do when run. Before each test a work folder is made with the application and a signer
 * that merely notes the paths it is given, so the list of signed files can be read afterwards.
 * Tests whose tools are missing on this machine are skipped. The install tests put small programs
 * in the place of Node that report how they were started, which shows the arguments that reach the
 * application.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { extractZip } from '#node/archive';
import { runProgram } from '#node/processes';
import { checkNeeds } from '../scripts/packaging/binaries.mjs';
import { packMac } from '../scripts/packaging/macos.mjs';
import { run } from '../scripts/packaging/run.mjs';
import { findInstallerMaker, packWindows } from '../scripts/packaging/windows.mjs';

let work: string;
/** A small application instead of the real one. */
let application: string;
beforeEach(() => {
  work = mkdtempSync(join(tmpdir(), 'installers-'));
  application = join(work, 'VezorIvarive');
  mkdirSync(join(application, 'node'), { recursive: true });
  // Plain text is enough where nothing runs it, and it can be searched for inside the finished
  // installer.
  writeFileSync(join(application, 'node', 'node.exe'), 'Node as its makers have signed it');
  // Each call adds its first argument as a line of its own, so the file keeps the order of
  // signing.
  writeFileSync(join(work, 'sign'), `#!/bin/sh\necho "$1" >> '${work}/signed'\n`, { mode: 0o755 });
  vi.stubEnv('VEZORIVARIVE_SIGNER', join(work, 'sign'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(work, { recursive: true });
});

/**
 * Throws if nothing has been signed yet, because the signer creates the file on its first call.
 */
const signed = () => readFileSync(join(work, 'signed'), 'utf8').trim().split('\n');

it.runIf(findInstallerMaker())('builds an installer for Windows with only signed programs', async () => {
  const file = join(work, 'VezorIvarive-setup.exe');
  // Uncompressed, so that the test can search the installer for texts.
  await packWindows({
    application,
    file,
    makensis: 'makensis',
    work,
    args: ['-X!pragma warning disable 8020', '-XSetCompressor /FINAL zlib', '-XSetCompress off'],
  });
  const launcher = join(application, 'VezorIvarive.exe');
  const library = join(application, 'launcher.dll');
  // The installer is signed last and the uninstaller just before it. Its path is not known here,
  // so it is taken from the list.
  const uninstaller = signed().at(-2) ?? '';
  const plugins = ['nsDialogs.dll', 'System.dll'].map((name) => join(work, 'plugins', name));
  // Comparing the whole list also shows that node.exe, which carries its makers' signature, is not
  // signed again.
  expect(signed().sort()).toEqual([launcher, library, ...plugins, uninstaller, file].sort());

  // A library that needs another one, as most C++ libraries do.
  const needy = readFileSync(library, 'latin1').replace(/kernel32\.dll/i, 'VCRUNT40.dll');
  // Latin-1 turns each byte into one character and back, so the binary survives. Both names have
  // 12 characters, so nothing after them moves.
  writeFileSync(library, needy, 'latin1');
  expect(() => checkNeeds(application)).toThrow('launcher.dll needs vcrunt40.dll');
  // Naming the library in the second argument gives the complaint back as a result instead of
  // throwing it.
  expect(checkNeeds(application, ['launcher.dll'])).toEqual(['launcher.dll needs vcrunt40.dll']);
  // The check goes by file name, so an empty file beside the library is enough.
  writeFileSync(join(application, 'vcrunt40.dll'), '');
  expect(checkNeeds(application)).toEqual([]);

  const installer = readFileSync(file);
  expect(installer.includes('Node as its makers have signed it')).toBe(true);
  expect(installer.includes(readFileSync(launcher))).toBe(true);
  expect(installer.includes('requestedExecutionLevel level="asInvoker"')).toBe(true); // the installer needs no administrator
});

/** Runs Windows programs. Some machines have only this part of Wine, which needs 64-bit programs. */
const WINE = '/usr/lib/wine/wine64';

/** Replaces Node and records how it was started. */
const NOTING = `Unicode true
SilentInstall silent
RequestExecutionLevel user
Section
  System::Call 'kernel32::GetCommandLineW() p .r0'
  System::Call 'kernel32::lstrlenW(p r0) i .r1'
  IntOp $1 $1 * 2
  System::Call 'kernel32::CreateFileW(t "$EXEDIR\\noted", i 0x40000000, i 0, p 0, i 2, i 0, p 0) p .r2'
  System::Call 'kernel32::WriteFile(p r2, p r0, i r1, *i .r3, p 0)'
  System::Call 'kernel32::CloseHandle(p r2)'
SectionEnd
`;

/** Holds the file that a running installer holds. */
const INSTALLING = `Unicode true
SilentInstall silent
RequestExecutionLevel user
Section
  FileOpen $0 "$EXEDIR\\VezorIvarive.lock" w
  Sleep 5000
SectionEnd
`;

it.runIf(findInstallerMaker() && existsSync(WINE))(
  'installs on Windows, leaves no files of an update, and starts with a long link',
  async () => {
    // Used for the helper programs as well as the installer, since this Wine runs 64-bit programs.
    const args = ['-XTarget amd64-unicode'];
    const build = async (text: string, program: string) => {
      const script = join(work, 'program.nsi');
      writeFileSync(script, text);
      await run('makensis', ['-V2', ...args, `-XOutFile "${program}"`, script]);
    };
    // From here on node.exe is a real program that writes its command line to a file beside it.
    // The line is UTF-16, so the script doubles the number of characters to get the number of
    // bytes.
    await build(NOTING, join(application, 'node', 'node.exe'));
    const file = join(work, 'VezorIvarive-setup.exe');
    await packWindows({ application, file, makensis: 'makensis', work, args });

    // A Wine folder of its own gives the test an empty drive and registry, which go away with the
    // work folder.
    const prefix = join(work, 'wine');
    const { DISPLAY: _none, ...rest } = process.env;
    // Without a Unicode locale, Wine loses the accented letters of the link.
    const env = { ...rest, LC_ALL: 'C.UTF-8', WINEPREFIX: prefix, WINEDEBUG: '-all' };
    const start = (program: string, ...more: readonly string[]) => run(WINE, [program, ...more], { env });
    await start(file, '/UPDATE', '/S', '--hidden', '--user-data=C:\\Jürgen Őri');
    // Wine names the user's folder itself, so it is found as the one that is not Public.
    const [user = ''] = readdirSync(join(prefix, 'drive_c/users')).filter((name) => name !== 'Public');
    const programs = join(prefix, 'drive_c/users', user, 'AppData/Local/Programs');
    expect(readdirSync(programs)).toEqual(['VezorIvarive']);
    const noted = join(programs, 'VezorIvarive/node/noted');
    // An empty file reads as '', which is falsy, so waiting goes on until something has been
    // written.
    const readArguments = () =>
      vi.waitUntil(() => existsSync(noted) && readFileSync(noted, 'utf16le'), { timeout: 20_000 });
    expect(await readArguments()).toMatch(/ --hidden "--user-data=C:\\Jürgen Őri"$/);
    // Removed after each reading, so that the next wait cannot find the arguments of an earlier
    // start.
    rmSync(noted);
    // More than 3000 characters, while an ordinary NSIS string holds 1024, and with a space and an
    // accented letter that must also arrive unchanged.
    const link = `vezorivarive://auth#name=ñ ${'a'.repeat(3000)}`;
    await start(join(programs, 'VezorIvarive/VezorIvarive.exe'), link);
    const started = await readArguments();
    expect(started).toMatch(/node\.exe" ".*\\dist\\main\.js" "vezorivarive:/);
    expect(started).toContain(link);
    rmSync(noted);

    const installing = join(programs, 'installing.exe');
    await build(INSTALLING, installing);
    // Not awaited, because the launcher has to be started while this program holds the lock. The
    // wait below makes sure that the lock file is there first.
    const other = start(installing);
    await vi.waitUntil(() => existsSync(join(programs, 'VezorIvarive.lock')), { timeout: 20_000 });
    await start(join(programs, 'VezorIvarive/VezorIvarive.exe'));
    await other;
    // While an installation is running, the launcher must not start the application.
    expect(existsSync(noted)).toBe(false);
    await start(file, '/UPDATE', '/S', '/CLOSED');
    // Without further arguments, nothing follows the path of main.js but a space.
    expect(await readArguments()).toMatch(/main\.js" $/);
    // The test's own program goes first, so that the listing shows what the installer leaves. The
    // lock file must be gone as well, although the helper program did not delete it.
    rmSync(installing);
    expect(readdirSync(programs)).toEqual(['VezorIvarive']);

    const registry = await start('reg', 'query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion', '/s');
    expect(registry.stdout).toContain('UninstallString');
    // A stored command with /UPDATE would make a later start from the registry behave as an
    // update.
    expect(registry.stdout).not.toContain('/UPDATE');
    // Ends what is still running in this Wine folder before it is removed. A failure here does not
    // matter to the test.
    await run('wineserver', ['-k'], { env }).catch(() => {});
  },
  300_000,
);

it.runIf(process.platform !== 'win32')(
  'builds a signed bundle for macOS that starts the application',
  async () => {
    // The shell compares its process group with its own process number. They are equal only if it
    // leads a group of its own.
    const isLeader = 'test $(ps -o pgid= -p $$) = $$ && echo "a group of its own"';
    const node = `#!/bin/sh\n${isLeader}\necho "$*"\n`;
    writeFileSync(join(application, 'node', 'node'), node, { mode: 0o755 });
    const file = join(work, 'bundle.zip');
    await packMac({ application, file, arch: 'arm64', work });
    // One call signs the bundle as a whole.
    expect(signed().map((path) => basename(path))).toEqual(['VezorIvarive.app']);

    // Unpacks the bundle in the given place, runs its program and cuts the place out of the
    // output, so that results from different folders can be compared.
    const start = async (place: string) => {
      await extractZip(file, join(work, place));
      const contents = join(work, place, 'VezorIvarive.app/Contents');
      const { stdout } = await runProgram(join(contents, 'MacOS/VezorIvarive'), ['--hidden', 'a b']);
      return stdout.replace(contents, '');
    };
    expect(await start('Applications')).toBe(
      'a group of its own\n/Resources/app/dist/main.js --hidden a b\n',
    );

    // These replace the macOS tools that show the alert and read the language. The Mexican Spanish
    // setting must lead to the Spanish text.
    writeFileSync(join(work, 'osascript'), '#!/bin/sh\necho "$*"\n', { mode: 0o755 });
    writeFileSync(join(work, 'defaults'), '#!/bin/sh\necho es_MX\n', { mode: 0o755 });
    vi.stubEnv('PATH', `${work}:${process.env.PATH}`);
    // macOS runs a downloaded application that has not been moved from a folder with this name.
    // There the bundle must ask the user to move it instead of starting Node.
    expect(await start('AppTranslocation/1/d')).toMatch(/display alert "Mueve VezorIvarive .*"\n$/);
  },
);
