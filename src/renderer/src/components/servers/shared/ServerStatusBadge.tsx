import type { ServerStatus } from '#shared/types/server-record';
import { useTranslation } from '../../../locales/useTranslation';
import { StatusDot } from '../../ui/StatusDot';

interface Props {
  readonly status: ServerStatus;
  readonly className?: string;
}

export function ServerStatusBadge({ status, className }: Props) {
  const { t } = useTranslation('common');
  return (
    <StatusDot state={status} className={className}>
      {t(`status.${status}`)}
    </StatusDot>
  );
}
