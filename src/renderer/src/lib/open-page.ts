import { toast } from 'sonner';
import { t } from '../locales/i18n';
import { host } from './host';

/** Opens an address in the user's browser. If that fails, the user gets the address to copy. */
export async function openPage(url: string): Promise<void> {
  try {
    await host().openExternal(url);
  } catch {
    toast.error(t('auth.noBrowserTitle'), {
      description: `${t('auth.noBrowserDesc')} ${url}`,
      duration: 30_000,
    });
  }
}
