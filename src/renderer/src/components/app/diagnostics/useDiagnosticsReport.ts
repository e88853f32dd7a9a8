import { useEffect, useState } from 'react';
import type { SystemDiagnosticsReport } from '#shared/types/contract/app/diagnostics';
import { useBusy } from '../../../hooks/useBusy';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';

interface Gathered {
  /** The previous report stays until the next one has loaded. */
  readonly report: SystemDiagnosticsReport | undefined;
  readonly isLoading: boolean;
  readonly load: () => Promise<void>;
}

/** The host's report about this installation, loaded each time the dialog opens. */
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
