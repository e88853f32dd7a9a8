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

const autostartFile = (): string =>
  join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart', 'vezorivarive.desktop');

const readAutostartFile = (): Promise<string> => readFile(autostartFile(), 'utf8').catch(() => '');

async function setAutostartFile(state: LoginItemState): Promise<void> {
  const path = autostartFile();
  if (!state) return rm(path, { force: true });
  const program = process.env.APPIMAGE || application.program;
  if (state === true) return replaceFile(path, autostartEntry(program));
  // Only the path is replaced, so that the user's other changes to the entry stay.
  const stored = await readAutostartFile();
  const lines = startLines(program, '--hidden').join('\n');
  const renewed = stored.replace(/^TryExec=.*\n/m, '').replace(/^Exec=.*$/m, () => lines);
  if (renewed !== stored) await replaceFile(path, renewed);
}

/** Lines with which a desktop switches an entry off instead of deleting it. */
const SWITCHED_OFF = /^(?:Hidden=true|X-GNOME-Autostart-enabled=false)$/m;

/** Whether the system starts the application at login. The user can also change that outside the application. */
export async function isOpenAtLogin(desktop: Pick<Desktop, 'isLoginItemOn'>): Promise<boolean> {
  if (process.platform !== 'linux') return desktop.isLoginItemOn(APP_BRANDING.NAME);
  const entry = await readAutostartFile();
  return entry !== '' && !SWITCHED_OFF.test(entry);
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
