import { toast } from 'sonner';
import { t } from '../locales/i18n';
import { host } from './host';

/** Opens an address in the user's browser. Where there is none, the user gets the address to open elsewhere. */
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
