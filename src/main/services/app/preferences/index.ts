import { application } from '../../../application';
import type { Desktop } from '../../../shell';
import { setLanguageSource } from '../../../texts';
import { registerPreferenceChannels } from './handlers';
import { isOpenAtLogin, setOpenAtLogin } from './open-at-login';
import { UserPreferencesService } from './service';

export type { PreferenceChange } from './service';
export { UserPreferencesService };

export const userPreferencesService = new UserPreferencesService(application.userDataDir);
setLanguageSource(() => userPreferencesService.getSnapshot().language);

export const registerUserPreferencesHandlers = (
  host: Parameters<typeof registerPreferenceChannels>[1],
): Promise<void> => registerPreferenceChannels(userPreferencesService, host);

export const getOpenOnStartup = async (): Promise<boolean> =>
  (await userPreferencesService.get('openOnStartup')) ?? false;

/**
 * Updates the login item, because the application may have been moved since the last start. If the user has removed it
 * outside the application, it stays removed and the setting follows.
 */
export async function renewOpenAtLogin(
  desktop: Pick<Desktop, 'isLoginItemOn' | 'setLoginItem'>,
): Promise<void> {
  if (!(await getOpenOnStartup())) return;
  try {
    if (await isOpenAtLogin(desktop)) await setOpenAtLogin('renewed', desktop);
    else await userPreferencesService.set('openOnStartup', false);
  } catch (error) {
    console.error('[UserPreferences]', error);
  }
}
