import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { APP_BRANDING, application } from '../../../application';
import { listen, sendToWindow } from '../../../channels';
import type { Desktop, ShellWindow, Tray } from '../../../shell';
import { text } from '../../../texts';
import { setAppTrayForIconService } from '../seasonal-icon';
import { type TrayActions, type TrayServer, trayMenu } from './menu';

export type { TrayServer } from './menu';
export { createStatusIcon } from './status-icon';

const REFRESH_MS = 30_000;

export interface TrayParts {
  readonly desktop: Desktop;
  readonly mainWindow: () => ShellWindow | undefined;
  /** Runs the callback when the window's page listens. */
  readonly runWhenPageListens: (send: () => void) => void;
  /** Quits the application in an orderly way. */
  readonly quit: () => void;
  readonly servers: () => readonly TrayServer[];
}

let tray: Tray | undefined;
let rebuild: () => void = () => {};

/** Whether a hidden window can be opened again from the tray. */
export const hasTray = (): boolean => tray !== undefined && !tray.destroyed;

/** Updates the tray menu. Never throws: after a failure the old menu stays. */
export function safeUpdateTrayMenu(): void {
  if (!hasTray()) return;
  try {
    rebuild();
  } catch (error) {
    console.error('[Tray] Could not update the menu:', messageOf(error));
  }
}

/**
 * Hides the window while servers keep running. Without a tray the window is minimised, so that the user can
 * reach it.
 */
export async function hideToTray(window: ShellWindow): Promise<void> {
  if (!hasTray()) return window.minimize();
  await window.hide();
  safeUpdateTrayMenu();
}

const iconPath = join(application.resourcesDir, 'icon.png');

function trayImage(platform: NodeJS.Platform): string {
  const template = join(application.resourcesDir, 'vezorivarivetrayicon.png');
  if (platform !== 'darwin') return iconPath;
  if (existsSync(template)) return template;
  console.warn('Tray icon is empty, falling back to app icon'); // the file is missing
  return iconPath;
}

/** Looks up the window at each click, because the first one may have been closed. */
function actionsOn({ mainWindow, runWhenPageListens, quit }: TrayParts): TrayActions {
  const openWindow = async () => {
    try {
      await mainWindow()?.show();
    } catch (error) {
      console.error('[Tray] Could not show the window:', messageOf(error));
    }
  };
  return {
    quit,
    openWindow: () => void openWindow(),
    openServer: (serverId) =>
      void openWindow().then(() =>
        runWhenPageListens(() => sendToWindow(mainWindow(), 'NAVIGATE_TO_SERVER', { serverId })),
      ),
  };
}

/** Creates the tray icon. On a desktop without a tray the application keeps running, and `hasTray` returns false. */
export async function createTray(parts: TrayParts): Promise<void> {
  const { platform } = process;
  const actions = actionsOn(parts);
  try {
    tray = await parts.desktop.createTray({
      id: 'vezorivarive',
      title: APP_BRANDING.NAME,
      imagePath: trayImage(platform),
      template: platform === 'darwin',
      // On other systems a click opens the menu.
      click: platform === 'win32' ? actions.openWindow : undefined,
    });
  } catch (error) {
    console.warn('[Tray] Could not create the tray icon:', messageOf(error));
    return;
  }
  const created = tray;
  setAppTrayForIconService(created);
  let tooltip = '';
  rebuild = () => {
    const current = text('main.tray.tooltip'); // in the language of the moment
    if (current !== tooltip) created.setTooltip(current);
    tooltip = current;
    created.setMenu(trayMenu(parts.servers(), actions, { iconPath, platform }));
  };
  safeUpdateTrayMenu();
  listen('TRAY_UPDATE_REQUESTED', safeUpdateTrayMenu);
  const timer = setInterval(() => {
    if (created.destroyed) clearInterval(timer);
    else safeUpdateTrayMenu();
  }, REFRESH_MS);
  timer.unref();
}
