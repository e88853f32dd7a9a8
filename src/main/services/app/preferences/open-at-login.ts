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

/** "renewed" keeps the login item on and only updates the program's path. */
type LoginItemState = boolean | 'renewed';

async function setAutostartFile(state: LoginItemState): Promise<void> {
  const configDir = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  const path = join(configDir, 'autostart', 'vezorivarive.desktop');
  if (!state) return rm(path, { force: true });
  const program = process.env.APPIMAGE || application.program;
  if (state === true) return replaceFile(path, autostartEntry(program));
  // Only the path is replaced: the user's other changes to the entry stay, and an entry that the user deleted
  // stays deleted.
  const stored = await readFile(path, 'utf8').catch(() => '');
  const lines = startLines(program, '--hidden').join('\n');
  const renewed = stored.replace(/^TryExec=.*\n/m, '').replace(/^Exec=.*$/m, () => lines);
  if (renewed !== stored) await replaceFile(path, renewed);
}

/** One change at a time, so that the last one wins. */
const changes = new SerialQueue();

/** Makes the system start the application in the background at login, or no longer. */
export function setOpenAtLogin(
  enabled: LoginItemState,
  desktop: Pick<Desktop, 'setLoginItem'>,
): Promise<void> {
  return changes.run(async () => {
    const { NAME: name } = APP_BRANDING;
    try {
      if (process.platform === 'linux') return await setAutostartFile(enabled);
      const item = enabled ? { name, program: application.program, args: ['--hidden'] } : undefined;
      await desktop.setLoginItem(name, item);
    } catch (error) {
      throw new FailureError('openAtLoginRefused', { app: name, detail: messageOf(error) }, { cause: error });
    }
  });
}
