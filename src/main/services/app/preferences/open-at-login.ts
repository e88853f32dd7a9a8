import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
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

async function setAutostartFile(enabled: boolean): Promise<void> {
  const configDir = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  const path = join(configDir, 'autostart', 'vezorivarive.desktop');
  if (enabled) await replaceFile(path, autostartEntry(process.env.APPIMAGE || application.launcher));
  else await rm(path, { force: true });
}

/** On and off in quick succession must end as asked last. */
const changes = new SerialQueue();

/** Makes the system start the application at login, in the background, or no longer. Never fails. */
export function setOpenAtLogin(enabled: boolean, desktop: Pick<Desktop, 'setLoginItem'>): Promise<void> {
  return changes.run(async () => {
    const isLinux = process.platform === 'linux';
    const { NAME: name } = APP_BRANDING;
    try {
      if (isLinux) return await setAutostartFile(enabled);
      const item = enabled ? { name, program: application.launcher, args: ['--hidden'] } : undefined;
      await desktop.setLoginItem(name, item);
    } catch (error) {
      const what = isLinux ? 'Linux autostart file' : 'login item settings';
      console.error(`[UserPreferences] Failed to ${isLinux ? 'update' : 'set'} ${what}:`, error);
    }
  });
}
