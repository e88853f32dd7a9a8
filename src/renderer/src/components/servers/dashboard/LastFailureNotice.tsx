import type { ServerRecord } from '#shared/types/server-record';
import { useNow } from '../../../hooks/useNow';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { useLastFailure } from '../shared/useLastFailure';

interface Props {
  readonly server: ServerRecord;
  /** Absent while the console is shown. */
  readonly openConsole?: () => void;
}

/** Says that a server ended by itself, and leads to what it wrote before. */
export function LastFailureNotice({ server, openConsole }: Props) {
  const { t } = useTranslation('dashboard');
  const failure = useLastFailure(server, useNow());
  if (!failure) return null;
  return (
    <Notice
      tone="error"
      title={`${failure.state} · ${failure.when}`}
      className="py-3!"
      action={openConsole && <Button onClick={openConsole}>{t('sidebar.console')}</Button>}
    >
      {failure.reason}
    </Notice>
  );
}
