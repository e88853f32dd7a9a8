import { useEffect, useState } from 'react';
import type { SystemDiagnosticsReport } from '#shared/types/contract/app/diagnostics';
import { useBusy } from '../../../hooks/useBusy';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';

interface Gathered {
  /** The last one stays until the next is there. */
  readonly report: SystemDiagnosticsReport | undefined;
  readonly isLoading: boolean;
  readonly load: () => Promise<void>;
}

/** What the host knows of this installation, gathered anew each time the dialog opens. */
export function useDiagnosticsReport(isOpen: boolean): Gathered {
  const [report, setReport] = useState<SystemDiagnosticsReport>();
  const { isBusy: isLoading, during } = useBusy();
  const load = useStableCallback(async () => {
    if (isLoading) return;
    await during(
      async () => setReport(await host().getSystemDiagnostics()),
      t('diagnostics.toastCaptureFailed'),
    );
  });
  useEffect(() => {
    if (isOpen) void load();
  }, [isOpen, load]);
  return { report, isLoading, load };
}
