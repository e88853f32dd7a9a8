import { useEffect, useState } from 'react';
import type { SystemDiagnosticsReport } from '#shared/types/contract/app/diagnostics';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { toastFailure } from '../../../lib/failure-text';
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
  const [isLoading, setIsLoading] = useState(false);
  const load = useStableCallback(async () => {
    if (isLoading) return;
    setIsLoading(true);
    try {
      setReport(await host().getSystemDiagnostics());
    } catch (error) {
      toastFailure(t('diagnostics.toastCaptureFailed'), error);
    }
    setIsLoading(false);
  });
  useEffect(() => {
    if (isOpen) void load();
  }, [isOpen, load]);
  return { report, isLoading, load };
}
