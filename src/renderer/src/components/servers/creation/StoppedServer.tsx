/*
 * Replaces the addresses when a finished server has ended unexpectedly. It shows the last failure
 * and lets the user start the server again or continue to its dashboard regardless.
 */
import type { ServerRecord } from '#shared/types/server-record';
import { controlServer } from '../../../hooks/server-controls';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { LastFailureNotice } from '../dashboard/LastFailureNotice';

interface Props {
  readonly server: ServerRecord;
  readonly onComplete: () => void;
}

/** Shown when the new server has ended again, for example because its restart has failed. */
export function StoppedServer({ server, onComplete }: Props) {
  const { t } = useTranslation(['setup', 'common']);
  // The start button shows as loading in any status but offline, so it is ready only when the
  // server has fully ended. After a click it becomes busy through the changed status, without
  // state of its own.
  const isOffline = useLiveStatus(server.id, ({ status }) => status === 'offline');
  return (
    <section className="flex animate-appear flex-col gap-4 border-t p-5">
      <LastFailureNotice server={server} />
      <Button
        variant="main"
        size="large"
        loading={!isOffline}
        onClick={() => void controlServer(server.id, 'start')}
      >
        {t('common:serverControl.start')}
      </Button>
      <Button size="large" onClick={onComplete}>
        {t('serverAddress.continueToDashboard')}
      </Button>
    </section>
  );
}
