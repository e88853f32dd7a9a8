/*
 * Shows the address at which players on the local network reach the new server, with a button that
 * copies it. The IP is asked from the host once, when the component mounts, and is then joined
 * with the port. The button that leads on does not wait for either of them.
 */
import { Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { host } from '../../lib/host';
import { useTranslation } from '../../locales/useTranslation';
import { Button } from '../ui/Button';

/** Without a network, players can only be on it. */
const THIS_COMPUTER = '127.0.0.1';

interface Props {
  readonly port: number | undefined;
  readonly onComplete: () => void;
}

/** Where players find the finished server, and the way on to it. */
export function ServerAddress({ port, onComplete }: Props) {
  const { t } = useTranslation(['setup', 'dashboard']);
  const [ip, setIp] = useState<string>();
  useEffect(() => {
    // A failed request and a missing IP both end in the fallback, so the address row is not left
    // empty for want of an IP.
    void host()
      .getLanIPv4()
      .catch(() => null)
      .then((found) => setIp(found ?? THIS_COMPUTER));
  }, []);
  const address = ip && port && `${ip}:${port}`;

  const copy = async () => {
    if (!address) return;
    const answer = await host().clipboard.writeText(address);
    if (answer.success) {
      toast.success(t('serverHeader.lanAddressCopied'), {
        description: t('serverHeader.lanAddressCopiedDesc'),
      });
    } else toast.error(t('common.error'), { description: answer.message });
  };

  return (
    <section className="flex animate-appear flex-col gap-4 border-t p-5">
      <h2 className="text-base font-semibold">{t('serverStartup.createdWithoutTunnelTitle')}</h2>
      {/* Its place is kept for the moment until the host has told it. */}
      <div className="flex h-8 items-center gap-2">
        {address && (
          <>
            <span className="text-muted">LAN</span>
            <code className="min-w-0 flex-1 truncate font-mono">{address}</code>
            <Button onClick={() => void copy()}>
              <Copy aria-hidden />
              {t('serverAddress.copy')}
            </Button>
          </>
        )}
      </div>
      <Button variant="main" size="large" className="w-full" onClick={onComplete}>
        {t('serverStartup.continueToDashboard')}
      </Button>
    </section>
  );
}
