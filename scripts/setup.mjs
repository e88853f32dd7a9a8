// Brings a new machine to where the application can be built, started and tested. Plain Node: nothing else is
// there yet. What is in place costs a few file look-ups.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');

function onPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

const anyOnPath = (...programs) => programs.some(onPath);

function run(command, args, options = {}) {
  const done = spawnSync(command, args, { stdio: ['ignore', 'inherit', 'inherit'], cwd: root, ...options });
  return done.status === 0;
}

/** The packages as the lock file names them; a copy of it beside them tells whether they are current. */
function installPackages() {
  const wanted = readFileSync(join(root, 'package-lock.json'), 'utf8');
  const stamp = join(root, 'node_modules', '.installed-lock');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return;
  console.log('Installing the packages …');
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  if (!run(npm, ['ci', '--no-fund', '--no-audit'], { shell: process.platform === 'win32' })) {
    console.error('npm ci failed; its lines above say why.');
    process.exit(1);
  }
  writeFileSync(stamp, wanted);
}

/** What the system must bring. `tests`: needed only to test. */
const SYSTEM = [
  {
    what: 'a Chromium-family browser (Chromium, Chrome, Edge or Brave)',
    packages: ['chromium'],
    present: () =>
      Boolean(process.env.VEZORIVARIVE_BROWSER) ||
      anyOnPath(
        'chromium',
        'chromium-browser',
        'google-chrome',
        'google-chrome-stable',
        'microsoft-edge',
        'brave-browser',
      ),
  },
  {
    tests: true,
    what: 'Java 17 or newer',
    packages: ['default-jre-headless'],
    present: () => anyOnPath('java'),
  },
  {
    tests: true,
    what: 'a virtual display with a window manager (Xvfb, openbox)',
    packages: ['xvfb', 'openbox'],
    present: () => onPath('Xvfb') && onPath('openbox'),
  },
  { tests: true, what: 'a D-Bus daemon', packages: ['dbus'], present: () => onPath('dbus-daemon') },
];

function installSystem(tests) {
  if (process.platform !== 'linux') return; // there the application itself finds the browser, or says what is missing
  const missing = SYSTEM.filter((part) => (tests || !part.tests) && !part.present());
  if (missing.length === 0) return;
  const packages = missing.flatMap((part) => part.packages);
  if (process.getuid?.() === 0 && onPath('apt-get')) {
    console.log(`Installing ${packages.join(', ')} …`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    const quiet = { env, stdio: ['ignore', 'ignore', 'inherit'] };
    if (
      run('apt-get', ['update', '-q'], quiet) &&
      run('apt-get', ['install', '-yq', '--no-install-recommends', ...packages], quiet)
    )
      return;
  }
  console.error(`Please install ${missing.map((part) => part.what).join(' and ')}, then try again.`);
  process.exit(1);
}

export function setUp({ tests = false } = {}) {
  installPackages();
  installSystem(tests);
}
