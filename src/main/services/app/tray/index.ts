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
  /** Calls back when the window's page listens. */
  readonly tellPage: (tell: () => void) => void;
  /** Begins the ordered end of the application. */
  readonly quit: () => void;
  readonly servers: () => readonly TrayServer[];
}

let tray: Tray | undefined;
let rebuild: () => void = () => {};

/** Whether a hidden window can be opened again from the tray. */
export const hasTray = (): boolean => tray !== undefined && !tray.destroyed;

/** Brings the menu up to date. Never fails: the menu shown before stays when no new one can be made. */
export function safeUpdateTrayMenu(): void {
  if (!hasTray()) return;
  try {
    rebuild();
  } catch (error) {
    console.error('[Tray] The menu stays as it was:', messageOf(error));
  }
}

/** Takes the window out of the way while servers run on. Without a tray it has to stay within reach. */
export async function putAway(window: ShellWindow): Promise<void> {
  if (!hasTray()) return window.minimize();
  await window.hide();
  safeUpdateTrayMenu();
}

const iconPath = join(application.resourcesDir, 'icon.png');

function trayImage(platform: NodeJS.Platform): string {
  const template = join(application.resourcesDir, 'vezorivarivetrayicon.png');
  if (platform !== 'darwin') return iconPath;
  if (existsSync(template)) return template;
  console.warn('Tray icon is empty, falling back to app icon');
  return iconPath;
}

/** The window of the moment is asked for at each click: the one that stood at the start may be gone. */
function actionsOn({ mainWindow, tellPage, quit }: TrayParts): TrayActions {
  const openWindow = async () => {
    try {
      await mainWindow()?.show();
    } catch (error) {
      console.error('[Tray] The window cannot be shown:', messageOf(error));
    }
  };
  return {
    quit,
    openWindow: () => void openWindow(),
    openServer: (serverId) =>
      void openWindow().then(() =>
        tellPage(() => sendToWindow(mainWindow(), 'NAVIGATE_TO_SERVER', { serverId })),
      ),
  };
}

/** Puts the application into the tray. On a desktop without one the application runs on, and `hasTray` says so. */
export async function createTray(parts: TrayParts): Promise<void> {
  const { platform } = process;
  const actions = actionsOn(parts);
  try {
    tray = await parts.desktop.createTray({
      id: 'vezorivarive',
      title: APP_BRANDING.NAME,
      imagePath: trayImage(platform),
      template: platform === 'darwin',
      // Elsewhere a click opens the menu.
      click: platform === 'win32' ? actions.openWindow : undefined,
    });
  } catch (error) {
    console.warn('[Tray] This desktop shows no tray icon:', messageOf(error));
    return;
  }
  const created = tray;
  setAppTrayForIconService(created);
  created.setTooltip(text('main.tray.tooltip'));
  rebuild = () => created.setMenu(trayMenu(parts.servers(), actions, { iconPath, platform }));
  safeUpdateTrayMenu();
  listen('TRAY_UPDATE_REQUESTED', safeUpdateTrayMenu);
  const timer = setInterval(() => {
    if (created.destroyed) clearInterval(timer);
    else safeUpdateTrayMenu();
  }, REFRESH_MS);
  timer.unref();
}
