import { readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { startLines } from '#node/desktop-entry';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { APP_BRANDING, application } from '../../../application';
import type { Desktop } from '../../../shell';

const autostartEntry = (program: string): string =>
  `${[
    '[Desktop Entry]',
    'Type=Application',
    'Version=1.0',
    `Name=${APP_BRANDING.NAME}`,
    'Comment=Self-host Minecraft servers',
    ...startLines(program, '--hidden'),
    'StartupNotify=false',
    'Terminal=false',
  ].join('\n')}\n`;

/** "renewed": on, and only the place of the program may have changed. */
type Wish = boolean | 'renewed';

async function setAutostartFile(wish: Wish): Promise<void> {
  const configDir = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  const path = join(configDir, 'autostart', 'vezorivarive.desktop');
  if (!wish) return rm(path, { force: true });
  const program = process.env.APPIMAGE || application.launcher;
  if (wish === true) return replaceFile(path, autostartEntry(program));
  // The user's other settings in it stay, and one that was removed by hand does not come back.
  const stored = await readFile(path, 'utf8').catch(() => '');
  const lines = startLines(program, '--hidden').join('\n');
  const renewed = stored.replace(/^TryExec=.*\n/m, '').replace(/^Exec=.*$/m, () => lines);
  if (renewed !== stored) await replaceFile(path, renewed);
}

/** On and off in quick succession must end as asked last. */
const changes = new SerialQueue();

/** Makes the system start the application at login, in the background, or no longer. */
export function setOpenAtLogin(enabled: Wish, desktop: Pick<Desktop, 'setLoginItem'>): Promise<void> {
  return changes.run(async () => {
    const { NAME: name } = APP_BRANDING;
    try {
      if (process.platform === 'linux') return await setAutostartFile(enabled);
      const item = enabled ? { name, program: application.launcher, args: ['--hidden'] } : undefined;
      await desktop.setLoginItem(name, item);
    } catch (error) {
      throw new FailureError('openAtLoginRefused', { app: name, detail: messageOf(error) }, { cause: error });
    }
  });
}
