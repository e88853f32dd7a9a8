import { Copy } from 'lucide-react';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { NoNetwork } from '../shared/NoNetwork';
import { copyLanAddress, useLanAddressOf } from '../shared/useLanAddress';

interface Props {
  readonly port: number | undefined;
  readonly onComplete: () => void;
}

/** Where players find the finished server, and the way on to it. */
export function ServerAddress({ port, onComplete }: Props) {
  const { t } = useTranslation(['setup', 'dashboard']);
  const address = useLanAddressOf(port);
  return (
    <section className="flex animate-appear flex-col gap-4 border-t p-5">
      <h2 className="text-base font-semibold">{t('stages:minecraftReady')}</h2>
      {address?.isOnlyHere && (
        <div className="flex flex-col gap-1">
          <NoNetwork address={address.text} />
          <p className="text-muted">{t('serverHeader.noNetworkDesc')}</p>
        </div>
      )}
      {address && !address.isOnlyHere && (
        <div className="flex h-8 items-center gap-2">
          <span className="text-muted">LAN</span>
          <code className="min-w-0 flex-1 truncate font-mono">{address.text}</code>
          <Button onClick={() => void copyLanAddress(address.text)}>
            <Copy aria-hidden />
            {t('serverAddress.copy')}
          </Button>
        </div>
      )}
      <Button variant="main" size="large" className="w-full" onClick={onComplete}>
        {t('serverStartup.continueToDashboard')}
      </Button>
    </section>
  );
}
