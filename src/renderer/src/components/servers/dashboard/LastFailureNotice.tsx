import type { ServerRecord } from '#shared/types/server-record';
import { useLastFailure } from '../../../hooks/useLastFailure';
import { useNow } from '../../../hooks/useNow';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';

interface Props {
  readonly server: ServerRecord;
  /** Undefined while the console is already shown. */
  readonly openConsole?: () => void;
}

/** Tells the user that the server stopped unexpectedly, and links to its last output. */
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
