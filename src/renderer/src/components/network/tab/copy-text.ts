/*
 * Writes a text to the clipboard through the host and reports the outcome as a toast.
 */
import { toast } from 'sonner';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';

/** The copied part of a tunnel, as in the text keys. */
type Copied = 'bedrockAddress' | 'bedrockPort' | 'ip' | 'port' | 'publicAddress' | 'localPort';

export async function copyText(text: string, what: Copied): Promise<void> {
  const answer = await host().clipboard.writeText(text);
  if (!answer.success) return toastFailure(t('common.error'), answer);
  // The kind is part of the key: 'ip' reads `ipCopied` and `ipCopiedDesc`, so a new kind needs
  // both texts.
  toast(t(`dashboard:tunnels.toasts.${what}Copied`), {
    description: t(`dashboard:tunnels.toasts.${what}CopiedDesc`),
  });
}
