import type { ScreenId } from '#shared/types/contract/app/engagement';
import { ROUTES } from '../../../lib/routes';

const SCREENS: Readonly<Record<string, ScreenId>> = {
  [ROUTES.home]: 'home',
  [ROUTES.dashboard]: 'server_dashboard',
  [ROUTES.publicServers]: 'server_search',
  [ROUTES.setup]: 'setup_wizard',
  [ROUTES.serverStartup]: 'server_startup',
};

/** How a screen is called where use is measured; null for any other. */
export const screenForPath = (path: string): ScreenId | null =>
  SCREENS[path.replace(/\?.*$/, '').replace(/\/+$/, '') || '/'] ?? null;
