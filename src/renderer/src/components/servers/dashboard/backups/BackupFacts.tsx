/*
 * Tells the user which backup a question is about. A long name wraps instead of being cut off, the
 * creation time follows the app's language, and the line with the size is left out when there is
 * none.
 */
import type { BackupInfo } from '#shared/types/control/backups';
import { useTranslation } from '../../../../locales/useTranslation';

/** The name, date and size of the backup in a question. */
export function BackupFacts({ backup: { name, ts, size } }: { readonly backup: BackupInfo }) {
  const { t, language } = useTranslation('dashboard');
  return (
    <div className="selectable rounded-lg bg-surface px-3 py-2">
      <p className="font-medium break-words">{name}</p>
      <p className="text-xs text-muted">
        {t('backups.createdWithTime', { timestamp: new Date(ts).toLocaleString(language) })}
      </p>
      {size && <p className="text-xs text-muted">{t('backups.sizeWithSize', { size })}</p>}
    </div>
  );
}
