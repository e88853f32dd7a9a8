import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { userEntriesFolder } from '#node/desktop-entry';
import { messageOf } from '#node/errors';
import { Listeners } from '#node/listeners';
import { SerialQueue } from '#node/serial-queue';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { application } from '../../../application';
import { handle } from '../../../channels';
import type { Desktop, ShellWindow, Tray } from '../../../shell';
import { updateDesktopEntry } from './desktop-entry';
import { shortcutFolders, updateShortcuts } from './shortcuts';

export const VALID_VARIANTS = ['default', 'halloween', 'xmas'] as const;
export type IconVariant = (typeof VALID_VARIANTS)[number];

interface Places {
  readonly mainWindow: () => ShellWindow | undefined;
  readonly desktop: Desktop;
}

let registeredTray: Tray | undefined;
let currentVariant: IconVariant | undefined;
/** One change at a time, because two at once would mix their files. */
const changes = new SerialQueue();
const listeners = new Listeners<[variant: IconVariant]>('SeasonalIcon');

/** Calls the listener when the icon changes, and after the page's first choice. */
export const onSeasonalIconChange = (listener: (variant: IconVariant) => unknown): (() => void) =>
  listeners.add(listener);

const iconPath = (variant: IconVariant, extension: 'png' | 'ico'): string =>
  join(application.resourcesDir, 'icons', `${variant}.${extension}`);

function showInTray(variant: IconVariant): void {
  // On macOS the tray icon is always monochrome.
  if (process.platform === 'darwin' || !registeredTray || registeredTray.destroyed) return;
  registeredTray.setImage(iconPath(variant, 'png'));
}

/** Sets the tray whose icon follows the season. The page may have chosen an icon before the tray existed. */
export function setAppTrayForIconService(tray: Tray): void {
  registeredTray = tray;
  if (currentVariant) showInTray(currentVariant);
}

/** Changes the icon in shortcuts and menus. */
async function updateSystem(variant: IconVariant, desktop: Desktop): Promise<void> {
  if (process.platform === 'win32' && application.isPackaged) {
    const folders = shortcutFolders(process.env, homedir());
    await updateShortcuts(desktop, folders, application.program, iconPath(variant, 'ico'));
  }
  if (process.platform === 'linux') {
    await updateDesktopEntry({
      isDefault: variant === 'default',
      png: iconPath(variant, 'png'),
      applicationsDir: userEntriesFolder(),
      systemDir: '/usr/share/applications',
      lastingIconsDir: join(application.userDataDir, 'icons'),
      env: process.env,
    });
  }
}

/** Changes the application's icon everywhere. Never fails: a place that cannot be changed keeps its icon. */
export function setSeasonalIcon(requested: string, { mainWindow, desktop }: Places): Promise<void> {
  const variant = VALID_VARIANTS.find((valid) => valid === requested) ?? 'default';
  return changes.run(async () => {
    const png = iconPath(variant, 'png');
    if (!(await stat(png).catch(() => undefined))?.size) return;
    const changed = variant !== currentVariant;
    currentVariant = variant;
    const updates = [() => mainWindow()?.setIcon(png), () => showInTray(variant)];
    if (changed) {
      listeners.tell(variant);
      updates.push(() => updateSystem(variant, desktop));
    }
    for (const update of updates) {
      try {
        await update();
      } catch (error) {
        console.warn('[appIconService] Could not change one of the icons:', messageOf(error));
      }
    }
  });
}

export function registerSeasonalIconHandlers(places: Places): void {
  handle(IPC_CHANNELS.SET_SEASONAL_ICON, async (_event, choice) => {
    const variant = choice?.variant ?? 'default';
    await setSeasonalIcon(variant, places);
    return { success: true, variant };
  });
}
