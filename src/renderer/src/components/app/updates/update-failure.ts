import { toast } from 'sonner';
import { failureText } from '../../../lib/failure-text';
import { t } from '../../../locales/i18n';

/** Says why there is no new version. Whoever asked for it may hear of a failure twice, and reads it once. */
export function toastUpdateFailure(problem: unknown): void {
  const text = t('common:update.failed', { error: failureText(problem) });
  toast.error(text, { id: text });
}
