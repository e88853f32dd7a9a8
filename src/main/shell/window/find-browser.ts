import { createHash } from 'node:crypto';
import { posix, win32 } from 'node:path';

interface Machine {
  readonly platform: NodeJS.Platform;
  readonly env: NodeJS.ProcessEnv;
  readonly exists: (path: string) => boolean;
}

const SETTING = 'VEZORIVARIVE_BROWSER';
export const ANOTHER_BROWSER =
  'Please install Chromium, Google Chrome, Microsoft Edge or Brave, then try again.';

/** The names of the programs on PATH, in order of preference. */
const LINUX_NAMES = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'brave-browser',
  'brave',
  'chromium-browser',
];
const LINUX_FOLDERS = ['/usr/bin', '/usr/local/bin'];
const LINUX_PROGRAMS = [
  '/opt/google/chrome/chrome',
  '/opt/microsoft/msedge/msedge',
  '/opt/brave.com/brave/brave',
  '/usr/lib/chromium/chromium',
  '/usr/lib64/chromium-browser/chromium-browser',
];
/** The names of the Flatpak packages, which are also the names of their start programs. */
const FLATPAK_NAMES = [
  'org.chromium.Chromium',
  'com.google.Chrome',
  'com.microsoft.Edge',
  'com.brave.Browser',
];
export const MAC_NAMES: readonly string[] = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser'];
const WINDOWS_PROGRAMS = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
];
const WINDOWS_NAMES = ['chromium.exe', 'chrome.exe', 'msedge.exe', 'brave.exe'];

const given = (folder: string | undefined): folder is string => Boolean(folder);

function candidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): readonly string[] {
  if (platform === 'win32') {
    const onPath = (env.PATH ?? env.Path ?? '').split(';').filter(given);
    const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter(given);
    return [
      ...WINDOWS_NAMES.flatMap((name) => onPath.map((folder) => win32.join(folder, name))),
      ...WINDOWS_PROGRAMS.flatMap((program) => folders.map((folder) => win32.join(folder, program))),
    ];
  }
  const onPath = (env.PATH ?? '').split(':').filter(given);
  const named = LINUX_NAMES.flatMap((name) =>
    [...onPath, ...LINUX_FOLDERS].map((folder) => posix.join(folder, name)),
  );
  if (platform === 'darwin') {
    const folders = ['/Applications', ...(env.HOME ? [posix.join(env.HOME, 'Applications')] : [])];
    const programs = MAC_NAMES.flatMap((name) =>
      folders.map((folder) => `${folder}/${name}.app/Contents/MacOS/${name}`),
    );
    return [...programs, ...named];
  }
  const shares = ['/var/lib', ...(env.HOME ? [posix.join(env.HOME, '.local', 'share')] : [])];
  const flatpaks = FLATPAK_NAMES.flatMap((name) =>
    shares.map((share) => posix.join(share, 'flatpak', 'exports', 'bin', name)),
  );
  return [...named, ...LINUX_PROGRAMS, ...flatpaks];
}

/** The package system that restricts a browser's access to files, if any. */
function confinementOf(program: string, exists: Machine['exists']): 'snap' | 'flatpak' | undefined {
  if (program.includes('/flatpak/exports/')) return 'flatpak';
  // Ubuntu's program of this name only starts the snap.
  const startsSnap = program.endsWith('/chromium-browser') && exists('/snap/bin/chromium');
  return program.startsWith('/snap/') || startsSnap ? 'snap' : undefined;
}

/** The browsers that can show the window, best first: the one in the user's setting, or all installed ones. */
export function findBrowsers({ platform, env, exists }: Machine): readonly string[] {
  const chosenPath = env[SETTING];
  if (chosenPath) {
    if (exists(chosenPath)) return [chosenPath];
    throw new Error(`${SETTING} names ${chosenPath}, which does not exist.`);
  }
  const browsers = [...new Set(candidates(platform, env))].filter(exists);
  if (browsers.length > 0) {
    const isConfined = (program: string) => Number(Boolean(confinementOf(program, exists)));
    return browsers.toSorted((a, b) => isConfined(a) - isConfined(b));
  }
  throw new Error(
    `No browser was found that can show the window. Safari and Firefox cannot. ${ANOTHER_BROWSER}`,
  );
}

/**
 * The folder for the browser's profile: `profileDir`, unless the browser's package may write only to its own
 * folder. The name then contains a hash of the user-data folder.
 */
export function profileDirOf(
  program: string,
  profileDir: string,
  { env, exists }: Omit<Machine, 'platform'>,
): string {
  const confinement = confinementOf(program, exists);
  if (!confinement || !env.HOME) return profileDir;
  const name = `vezorivarive-${createHash('sha256').update(profileDir).digest('hex').slice(0, 12)}`;
  return confinement === 'snap'
    ? posix.join(env.HOME, 'snap', 'chromium', 'common', name)
    : posix.join(env.HOME, '.var', 'app', posix.basename(program), 'data', name);
}
