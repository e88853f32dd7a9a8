import { constants } from 'node:fs';
import { access, readFile, realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { PackageManager } from '#shared/types/contract/app/updates';
import { application } from '../../../application';

/** How the application was installed, as written in its package. A checkout has no package. */
type Installation = 'folder' | 'appimage' | 'installer' | 'apt' | 'brew' | 'checkout';

interface Package {
  readonly version: string;
  readonly installation: Installation;
}

const readPackage = async (folder: string): Promise<Package> =>
  JSON.parse(await readFile(join(folder, 'package.json'), 'utf8'));

/** Whether the application itself lies in a folder, not only its updates. */
export const containsApplication = (folder: string): Promise<boolean> =>
  readPackage(folder).then(
    ({ installation }) => installation === 'folder',
    () => false,
  );

async function readInstallation(): Promise<Installation> {
  if (!application.isPackaged) return 'checkout';
  try {
    return (await readPackage(dirname(application.resourcesDir))).installation;
  } catch {
    return 'apt'; // treated like a package that cannot update itself
  }
}

/** The version that the next start uses; undefined while a package manager replaces the files. */
export const installedVersion = async (): Promise<string | undefined> =>
  realpath(application.program)
    .then((program) => readPackage(dirname(program)))
    .then(
      ({ version }) => version,
      () => undefined,
    );

/** Whether the application can replace itself with a newer version. */
async function checkCanUpdateItself(installation: Installation): Promise<boolean> {
  if (installation === 'installer') return true;
  if (installation !== 'folder' && installation !== 'appimage') return false;
  // An administrator may have installed it where this user cannot write.
  return access(dirname(application.program), constants.W_OK).then(
    () => true,
    () => false,
  );
}

export interface Installed {
  readonly installation: Installation;
  readonly canUpdateItself: boolean;
}

let installed: Promise<Installed> | undefined;

export function findInstallation(): Promise<Installed> {
  installed ??= readInstallation().then(async (installation) => ({
    installation,
    canUpdateItself: await checkCanUpdateItself(installation),
  }));
  return installed;
}

/** Which package manager updates the application on this computer. */
export function detectPackageManager(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  installation?: Installation,
): PackageManager {
  if (platform === 'darwin') return 'brew';
  if (platform === 'win32' || env.APPIMAGE || installation === 'folder') return 'direct';
  if (env.SNAP) return 'snap';
  return env.FLATPAK_ID ? 'flatpak' : 'apt';
}

const APT = 'sudo apt update && sudo apt --only-upgrade install vezorivarive';

const COMMANDS: Readonly<Record<PackageManager, string>> = {
  snap: 'sudo snap refresh vezorivarive',
  flatpak: 'flatpak update com.vezorivarive.app',
  brew: 'brew upgrade --cask vezorivarive',
  apt: APT,
  // Never shown: any command only tells the window that the user has to download the update.
  direct: APT,
};

/** The update command that is shown to the user. The application never runs it. */
export const getUpdateCommandForManager = (manager: PackageManager): string => COMMANDS[manager];
