import { Suspense, useEffect, useState } from 'react';
import { toast } from 'sonner';
import type { JavaSecurityAdvisory } from '#shared/types/contract/servers/running';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { loadLater } from '../../../lib/load-later';
import { t } from '../../../locales/i18n';

const JavaSecurityQuestion = loadLater(
  async () => (await import('./JavaSecurityQuestion')).JavaSecurityQuestion,
);

/** The server starts that wait for the user's decision. */
function useAdvisories(): readonly JavaSecurityAdvisory[] {
  const [advisories, setAdvisories] = useState<readonly JavaSecurityAdvisory[]>([]);
  useEffect(() => {
    const { ipc } = host();
    let isAwaited = true;
    const end = ipc.on(IPC_CHANNELS.JAVA_SECURITY_UPDATED, (pending) => {
      isAwaited = false; // the event is newer than the pending answer
      setAdvisories(pending);
    });
    ipc
      .invoke(IPC_CHANNELS.JAVA_SECURITY_PENDING)
      .then((pending) => isAwaited && setAdvisories(pending))
      .catch(() => {});
    return () => {
      isAwaited = false;
      end();
    };
  }, []);
  return advisories;
}

/** Tells the user when a server start was protected from a Java vulnerability, or has updated Java. */
function showJavaToasts(): () => void {
  const { ipc } = host();
  const ends = [
    ipc.on(IPC_CHANNELS.JAVA_SECURITY_MITIGATED, () => {
      toast.success(t('javaSecurity.mitigatedTitle'), {
        id: IPC_CHANNELS.JAVA_SECURITY_MITIGATED, // a single toast, even when several servers start at once
        description: t('javaSecurity.mitigatedDescription'),
      });
    }),
    ipc.on(IPC_CHANNELS.JAVA_RUNTIME_UPDATE, ({ status, major, version = '' }) => {
      if (status === 'updated') {
        toast.success(t('javaSecurity.runtimeUpdatedTitle', { major }), {
          description: t('javaSecurity.runtimeUpdatedDescription', { version }),
        });
      } else {
        toast.warning(t('javaSecurity.runtimeUpdateFailedTitle', { major }), {
          description: t('javaSecurity.runtimeUpdateFailedDescription'),
        });
      }
    }),
  ];
  return () => {
    for (const end of ends) end();
  };
}

/**
 * Asks about server starts that the host holds back because the security of their Java is unknown. Several
 * starts are decided one after the other.
 */
export function JavaSecurityAdvisoryModal() {
  const [advisory] = useAdvisories();
  useEffect(showJavaToasts, []);
  return <Suspense>{advisory && <JavaSecurityQuestion advisory={advisory} />}</Suspense>;
}
