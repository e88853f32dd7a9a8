import { toast } from 'sonner';
import { failureText } from '../../../lib/failure-text';
import { t } from '../../../locales/i18n';

/**
 * Shows why an update failed. The failure may arrive twice, as an answer and as an event, but is shown once.
 */
export function toastUpdateFailure(problem: unknown): void {
  const text = t('common:update.failed', { error: failureText(problem) });
  toast.error(text, { id: text });
}
