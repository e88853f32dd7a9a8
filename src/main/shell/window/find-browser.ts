import { posix, win32 } from 'node:path';

interface Machine {
  readonly platform: NodeJS.Platform;
  readonly env: NodeJS.ProcessEnv;
  readonly exists: (path: string) => boolean;
}

const SETTING = 'VEZORIVARIVE_BROWSER';

/** Under their names on PATH, the best first. The last is a confined package that cannot keep a profile of ours. */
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
const MAC_NAMES = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser'];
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
  const programs = [...named, ...LINUX_PROGRAMS];
  const isConfined = (program: string) => program.startsWith('/snap/');
  return [...programs.filter((program) => !isConfined(program)), ...programs.filter(isConfined)];
}

/** The browser that shows our windows: the one that the user names, else the first that is installed. */
export function findBrowser({ platform, env, exists }: Machine): string {
  const wanted = env[SETTING];
  if (wanted) {
    if (exists(wanted)) return wanted;
    throw new Error(`${SETTING} names ${wanted}, which does not exist.`);
  }
  const found = candidates(platform, env).find(exists);
  if (found) return found;
  throw new Error(
    `No browser was found to show the window with. Please install Chromium, Google Chrome, Microsoft Edge or Brave, or set ${SETTING} to the path of one.`,
  );
}
