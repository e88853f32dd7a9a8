import { readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { APP_BRANDING, application } from '../../../application';
import type { Desktop } from '../../../shell';

/**
 * One argument of an `Exec` line. Quoting comes first, then the escapes that every text of a desktop entry has, so
 * that a backslash ends up fourfold; a lone "%" would be a placeholder.
 */
export const execArgument = (argument: string): string =>
  `"${argument.replace(/["`$\\]/g, '\\$&')}"`
    .replace(/\\/g, '\\\\')
    .replace(/\n/g, '\\n')
    .replace(/%/g, '%%');

const autostartEntry = (program: string): string =>
  `${[
    '[Desktop Entry]',
    'Type=Application',
    'Version=1.0',
    `Name=${APP_BRANDING.NAME}`,
    'Comment=Self-host Minecraft servers',
    `Exec=${execArgument(program)} --hidden`,
    'StartupNotify=false',
    'Terminal=false',
  ].join('\n')}\n`;

/** "renewed": on, and only the place of the program may have changed. */
type Wish = boolean | 'renewed';

async function setAutostartFile(wish: Wish): Promise<void> {
  const configDir = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  const path = join(configDir, 'autostart', 'vezorivarive.desktop');
  if (!wish) return rm(path, { force: true });
  const entry = autostartEntry(process.env.APPIMAGE || application.launcher);
  if (wish === true) return replaceFile(path, entry);
  // The user's other settings in it stay, and one that was removed by hand does not come back.
  const stored = await readFile(path, 'utf8').catch(() => '');
  const [exec = ''] = /^Exec=.*$/m.exec(entry) ?? [];
  const renewed = stored.replace(/^Exec=.*$/m, () => exec);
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
