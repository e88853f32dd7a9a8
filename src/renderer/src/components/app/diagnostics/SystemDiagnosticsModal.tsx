/*
 * Shows the diagnostics dialog and turns its report into text for the clipboard.
 * useDiagnosticsReport loads the report when the dialog opens, and the refresh and retry buttons
 * call the same load. The body shows the report, a loading state or a failure, while the copy
 * button first merges in the latest pings and then formats everything as Markdown. The merged
 * report is used only for that text; Report does its own lookup in the ping store.
 */
import { Check, Copy, RefreshCw, Upload } from 'lucide-react';
import { formatDiagnosticsMarkdown } from '#shared/rules/diagnostics-markdown';
import type { SystemDiagnosticsReport } from '#shared/types/contract/app/diagnostics';
import { cx } from '../../../lib/cx';
import { openDialog } from '../../../lib/dialog-events';
import { useTranslation } from '../../../locales/useTranslation';
import { usePlayitPingStore } from '../../network/latency/usePlayitPingStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { FailedState } from '../../ui/FailedState';
import { LoadingState } from '../../ui/LoadingState';
import { useCopy } from '../../ui/useCopy';
import { Report } from './Report';
import { useDiagnosticsReport } from './useDiagnosticsReport';

/** The window may have newer latencies of the tunnel service than the report. */
function withLatestPing(report: SystemDiagnosticsReport): SystemDiagnosticsReport {
  // Reads the store once, at the moment of the click, without subscribing the dialog to it.
  const { targets, allResults, lastFullTestAt } = usePlayitPingStore.getState();
  // May be missing. Each field below falls back on its own, so the anycast result can come from
  // the store while the regions still come from the report.
  const before = report.playitPing;
  return {
    ...report,
    playitPing: {
      anycast: targets.GlobalAnycast?.result ?? before?.anycast ?? null,
      results: Object.keys(allResults).length > 0 ? allResults : (before?.results ?? {}),
      testedAt: lastFullTestAt ? new Date(lastFullTestAt).toISOString() : (before?.testedAt ?? null),
    },
  };
}

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Everything that support asks for, on one screen and as one text to copy. */
export function SystemDiagnosticsModal({ open, onOpenChange }: Props) {
  const { t } = useTranslation('common');
  // The previous report survives a reload, so a refresh keeps it on screen and a failed refresh
  // does too. The loading and failure states therefore appear only while no report has ever been
  // loaded. A call to load during a running one does nothing.
  const { report, isLoading, load } = useDiagnosticsReport(open);
  const { copied, copy } = useCopy();
  const isCopied = copied !== undefined;
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('diagnostics.title')}
      description={t('diagnostics.description')}
      width="widest"
      footerNote={
        <div className="flex flex-wrap gap-2">
          <Button
            variant="main"
            disabled={!report}
            onClick={() => report && copy(formatDiagnosticsMarkdown(withLatestPing(report)))}
          >
            {isCopied ? <Check aria-hidden /> : <Copy aria-hidden />}
            {t(isCopied ? 'diagnostics.reportCopied' : 'diagnostics.copyReport')}
          </Button>
          <Button title={t('diagnostics.uploadLogsTooltip')} onClick={() => openDialog('upload-app-logs')}>
            <Upload aria-hidden />
            {t('diagnostics.uploadLogs')}
          </Button>
          <Button variant="quiet" disabled={isLoading} onClick={() => void load()}>
            <RefreshCw aria-hidden className={cx(isLoading && 'animate-spin')} />
            {t('diagnostics.refresh')}
          </Button>
        </div>
      }
      footer={
        <Button variant="quiet" onClick={() => onOpenChange(false)}>
          {t('diagnostics.close')}
        </Button>
      }
    >
      {report && <Report report={report} />}
      {!report && isLoading && <LoadingState title={t('diagnostics.gathering')} className="h-120" />}
      {!report && !isLoading && (
        <FailedState title={t('diagnostics.unableToLoad')} onRetry={() => void load()} className="h-120" />
      )}
    </Dialog>
  );
}
