import { chmod } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { FailureError } from '#node/failure';
import { exists } from '#node/paths';
import { PROGRAM_FOLDER } from '#node/program-folder';
import { application } from '../../../application';

/** The path of the launcher that comes with the application. Developers can choose another program. */
export async function getPortableMCPath(): Promise<string> {
  if (!PROGRAM_FOLDER) throw new FailureError('launcherUnsupported', { platform: process.platform });
  const name = process.platform === 'win32' ? 'portablemc.exe' : 'portablemc';
  const own = process.env.VEZORIVARIVE_GAME_LAUNCHER;
  const inCheckout = own ? resolve(own) : join(process.cwd(), 'bin/portablemc', PROGRAM_FOLDER, name);
  const path = application.isPackaged ? join(application.resourcesDir, 'portablemc', name) : inCheckout;
  if (!(await exists(path))) throw new FailureError('launcherMissing', { path });
  if (process.platform !== 'win32') await chmod(path, 0o755).catch(() => {}); // fails for a read-only file, which may be executable already
  return path;
}
