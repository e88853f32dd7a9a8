import { join } from 'node:path';
import { application } from '../application';
import type { MainWindowOptions } from '../shell';

/** Started in the background, as at login: the window stays hidden until the user opens it. */
export const startsHidden = application.argv.includes('--hidden') || application.argv.includes('--minimized');

export const mainWindowOptions: MainWindowOptions = {
  title: `${application.name} v${application.version}`,
  iconPath: join(application.resourcesDir, 'icon.png'),
  backgroundColor: '#0b1220',
  minimumSize: { width: 800, height: 600 },
  pageDir: application.pageDir,
  bridgeScript: application.bridgeScript,
  profileDir: join(application.userDataDir, 'window'),
  developerTools: !application.isPackaged,
  startsHidden,
};
