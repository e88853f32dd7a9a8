// Installs on a new machine what is needed to build, start and test the application. Imports only Node's own modules,
// because no package is installed yet. When nothing is missing, it only looks up a few files.
import { spawnSync } from 'node:child_process';
import {
  accessSync,
  constants,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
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

function run(command, args, options = {}) {
  const done = spawnSync(command, args, { stdio: ['ignore', 'inherit', 'inherit'], cwd: root, ...options });
  return done.status === 0;
}

/** Without a network, npm would try for minutes. */
const NPM_CI = [
  ...['ci', '--no-fund', '--no-audit', '--prefer-offline'],
  ...['--fetch-retry-mintimeout=1000', '--fetch-retry-maxtimeout=5000'],
];

/** Deletes what installations have left that were interrupted. */
function removeInterrupted(dist) {
  for (const name of existsSync(dist) ? readdirSync(dist) : []) {
    const pid = Number(/^packages-(\d+)$/.exec(name)?.[1]);
    if (!pid) continue;
    try {
      process.kill(pid, 0); // throws when the process has ended
    } catch {
      rmSync(join(dist, name), { recursive: true, force: true, maxRetries: 5 });
    }
  }
}

/**
 * Installs the packages of the lock file, unless the copy of that file in `node_modules` shows that they are current.
 * They are first installed in another folder, so that the present ones stay if the installation fails.
 */
function installPackages() {
  const wanted = readFileSync(join(root, 'package-lock.json'), 'utf8');
  const present = join(root, 'node_modules');
  const stamp = join(present, '.installed-lock');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return;
  if (lstatSync(present, { throwIfNoEntry: false })?.isSymbolicLink()) {
    console.warn('node_modules is a link: its packages belong to another checkout, and stay as they are.');
    return;
  }
  console.log('Installing the packages …');
  removeInterrupted(join(root, 'dist'));
  const aside = join(root, 'dist', `packages-${process.pid}`);
  const fresh = join(aside, 'node_modules');
  mkdirSync(aside, { recursive: true });
  try {
    for (const name of ['package.json', 'package-lock.json', '.npmrc']) {
      if (existsSync(join(root, name))) copyFileSync(join(root, name), join(aside, name));
    }
    const isWindows = process.platform === 'win32';
    if (run(isWindows ? 'npm.cmd' : 'npm', NPM_CI, { shell: isWindows, cwd: aside })) {
      if (existsSync(present)) renameSync(present, join(aside, 'old'));
      renameSync(fresh, present);
      writeFileSync(stamp, wanted);
    } else if (existsSync(present)) {
      console.warn('The packages were not updated; the lines above say why. The old ones are used.');
    } else {
      console.error('The packages were not installed; the lines above say why.');
      process.exitCode = 1;
    }
  } finally {
    rmSync(aside, { recursive: true, force: true, maxRetries: 5 });
  }
  if (process.exitCode) process.exit();
}

const BROWSERS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'brave-browser',
];

/** The browser that shows the window, if there is one. */
export const findBrowser = () => process.env.VEZORIVARIVE_BROWSER || BROWSERS.find(onPath);

/** Programs that only tests and the sandbox need, and their packages on Debian and Ubuntu. */
const TEST_PROGRAMS = {
  java: 'default-jdk-headless',
  jstat: 'default-jdk-headless',
  Xvfb: 'xvfb',
  openbox: 'openbox',
  xdotool: 'xdotool',
  zenity: 'zenity',
  xmessage: 'x11-utils',
  'dbus-daemon': 'dbus',
  'xdg-mime': 'xdg-utils',
  gio: 'libglib2.0-bin',
  zip: 'zip',
  pgrep: 'procps',
  makensis: 'nsis',
};

/** The programs that each use of the checkout needs, beside a browser. */
const PROGRAMS = {
  application: [],
  sandbox: ['java'], // runs the stand-in game
  tests: Object.keys(TEST_PROGRAMS),
};

function missingPrograms(use) {
  const missing = PROGRAMS[use]
    .filter((program) => !onPath(program))
    .map((program) => ({ what: program, package: TEST_PROGRAMS[program] }));
  if (findBrowser()) return missing;
  const what = 'a Chromium-family browser (Chromium, Chrome, Edge or Brave)';
  return [{ what, package: 'chromium' }, ...missing];
}

function installSystem(use) {
  if (process.platform !== 'linux') return; // elsewhere the application itself finds the browser, or reports that it is missing
  const missing = missingPrograms(use);
  if (missing.length === 0) return;
  const packages = [...new Set(missing.map((part) => part.package))];
  if (process.getuid?.() === 0 && onPath('apt-get')) {
    console.log(`Installing ${packages.join(', ')} …`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    const aptOptions = { env, stdio: ['ignore', 'ignore', 'inherit'] };
    run('apt-get', ['update', '-q'], aptOptions);
    if (run('apt-get', ['install', '-yq', '--no-install-recommends', ...packages], aptOptions)) return;
  }
  const wanted = missing.map(({ what }) => what).join(', ');
  console.error(
    `Please install ${wanted}, then try again. On Debian and Ubuntu: sudo apt install ${packages.join(' ')}`,
  );
  process.exit(1);
}

/** Installs what is missing for a use of the checkout. Tests of pure rules ("rules") need only the npm packages. */
export function setUp(use = 'application') {
  installPackages();
  if (use !== 'rules') installSystem(use);
}
