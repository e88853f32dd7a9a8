import { Unplug } from 'lucide-react';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';

interface Props {
  /** Where the player of this computer still finds the server. */
  readonly address: string;
  readonly className?: string;
}

/** Stands in the place of an address for friends while no friend could use one. */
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
