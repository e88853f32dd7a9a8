import type { ServerStatus } from '#shared/types/server-record';
import { useTranslation } from '../../../locales/useTranslation';
import { StatusDot } from '../../ui/StatusDot';

interface Props {
  readonly status: ServerStatus;
  /** Another member hosts this shared world. The badge then has the colour of a starting server. */
  readonly isHosted?: boolean;
  readonly className?: string;
}

export function ServerStatusBadge({ status, isHosted, className }: Props) {
  const { t } = useTranslation('common');
  return (
    <StatusDot state={isHosted ? 'starting' : status} className={className}>
      {t(isHosted ? 'status.hosted' : `status.${status}`)}
    </StatusDot>
  );
}
