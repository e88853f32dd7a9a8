import { Unplug } from 'lucide-react';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';

interface Props {
  /** The address at which the user of this computer can still join. */
  readonly address: string;
  readonly className?: string;
}

/** Shown instead of an address while this computer has no network. */
export function NoNetwork({ address, className }: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <p title={t('serverHeader.noNetworkDesc')} className={cx('flex min-w-0 items-center gap-2', className)}>
      <Unplug className="size-3.5 shrink-0" aria-hidden />
      {t('serverHeader.noNetwork')}
      <span className="truncate font-mono">{address}</span>
    </p>
  );
}
