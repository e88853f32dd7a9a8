import type { ScreenId } from '#shared/types/contract/app/engagement';
import { ROUTES } from '../../../lib/routes';

const SCREENS: Readonly<Record<string, ScreenId>> = {
  [ROUTES.home]: 'home',
  [ROUTES.dashboard]: 'server_dashboard',
  [ROUTES.publicServers]: 'server_search',
  [ROUTES.setup]: 'setup_wizard',
  [ROUTES.serverStartup]: 'server_startup',
};

/** The name of a screen in the usage statistics; null for unknown paths. */
export const screenForPath = (path: string): ScreenId | null =>
  SCREENS[path.replace(/\?.*$/, '').replace(/\/+$/, '') || '/'] ?? null;
