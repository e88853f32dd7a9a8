import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import packageJson from '../../package.json' with { type: 'json' };

/** Set by the build: true in what users install, false in a checkout. */
declare const PACKAGED: boolean | undefined;

const NAME = packageJson.productName;

/** The folder that holds `dist` and `resources`, for built and unbuilt code. */
function findRoot(): string {
  const here = dirname(fileURLToPath(import.meta.url));
  return resolve(here, here.endsWith('dist') ? '..' : '../..');
}

function defaultUserDataDir(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string {
  if (platform === 'win32') return join(env.APPDATA ?? join(homedir(), 'AppData', 'Roaming'), NAME);
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support', NAME);
  return join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), NAME);
}

/** The value of `--name=value` on the command line. */
export function switchValue(argv: readonly string[], name: string): string | undefined {
  const prefix = `--${name}=`;
  return argv.find((argument) => argument.startsWith(prefix))?.slice(prefix.length) || undefined;
}

export const LINK_SCHEME = 'vezorivarive';

/** Whether an argument is a link to the application. Windows also passes on links that begin with capital letters. */
export const isLink = (argument: string): boolean =>
  argument.trimStart().toLowerCase().startsWith(`${LINK_SCHEME}:`);

/** Everything after a link is left out, because it may come from the web page that contained the link. */
export function argumentsOf(commandLine: readonly string[]): readonly string[] {
  const link = commandLine.findIndex(isLink);
  return link < 0 ? commandLine : commandLine.slice(0, link + 1);
}

const argv = argumentsOf(process.argv.slice(2));
const root = findRoot();

const isPackaged = typeof PACKAGED !== 'undefined' && PACKAGED;

/**
 * The program that starts the application again. For an AppImage that is the image itself: its contents are
 * mounted only while it runs.
 */
function findProgram({ APPIMAGE, APPDIR }: NodeJS.ProcessEnv): string {
  const onWindows = process.platform === 'win32';
  if (!isPackaged) return join(root, 'dist', 'bin', onWindows ? 'vezorivarive.cmd' : 'vezorivarive');
  if (APPIMAGE && APPDIR && resolve(APPDIR) === root) return APPIMAGE;
  // Updates are installed in a folder of their own, while the program stays where the user put it.
  const home = root.replace(/\/vezorivarive\.versions\/[^/]+$/, '');
  return join(home, onWindows ? `${NAME}.exe` : 'vezorivarive');
}

/** What the host knows about this run of the application, and whether the application is quitting. */
export const application = {
  name: NAME,
  version: packageJson.version,
  isPackaged,
  /** The arguments after the program itself. */
  argv,
  /** The program that starts the application again, for login items, links and desktop entries. */
  program: findProgram(process.env),
  mainScript: join(root, 'dist', 'main.js'),
  userDataDir: resolve(switchValue(argv, 'user-data') ?? defaultUserDataDir(process.platform, process.env)),
  resourcesDir: join(root, 'resources'),
  pageDir: join(root, 'dist', 'renderer'),
  bridgeScript: join(root, 'dist', 'bridge.js'),
  /** Set once, when the application begins to quit, and never cleared. */
  isQuiting: false,
};

export const APP_BRANDING = { NAME, VERSION: packageJson.version } as const;
