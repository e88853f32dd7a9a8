/*
 * Turns a failed install state into a title, a code, a description and a list of further causes,
 * and offers the ways out: retry, change the choices, copy a report or ask for help. The first
 * cause from the failure texts leads the panel and the others follow in a list; without a cause,
 * general texts and the raw reason take their place. The report reuses the title, code and
 * description on the screen, so support reads what the user sees. It adds the console lines and,
 * if the host can supply them, details of the computer.
 */
import { CircleAlert, MessagesSquare, RotateCw, SlidersHorizontal } from 'lucide-react';
import { formatDiagnosticsMarkdown } from '#shared/rules/diagnostics-markdown';
import { formatErrorCode, PREP_ONLY_CATEGORIES } from '../../../lib/creation-errors';
import { host } from '../../../lib/host';
import { openProductPage } from '../../../lib/product-pages';
import { useTranslation } from '../../../locales/useTranslation';
import type { InstallState } from '../../../stores/install-state';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { CopyReportButton } from './CopyReportButton';
import { errorReport } from './error-report';
import { useChangeChoices } from './useChangeChoices';
import { useFailureTexts } from './useFailureTexts';

/** Why a server could not be created, and what the user can do. */
export function ErrorState({ install }: { readonly install: InstallState }) {
  const { t } = useTranslation(['setup', 'common']);
  const { causesOf, reasonOf } = useFailureTexts();
  const changeChoices = useChangeChoices(install);
  const { serverId, failure, currentStep, consoleMessages } = install;
  // The install state may have no failure, and then the panel still works, with general texts and
  // no reason.
  const causes = failure ? causesOf(failure) : [];
  // The order matters: the first cause is explained in full, and the rest appear only as other
  // possible causes.
  const [cause, ...others] = causes;
  // Any cause counts here, not just the first one. At step 1, a second cause that belongs to the
  // preparation is enough to change the title from a failed launch to a failed setup.
  const isPreparation =
    currentStep === 0 || causes.some(({ category }) => PREP_ONLY_CATEGORIES.has(category));
  const title = t(
    isPreparation ? 'serverStartup.error.setupFailedTitle' : 'serverStartup.error.launchFailedTitle',
  );
  const description = cause ? cause.description : t('serverStartup.error.generalDesc');
  // The fixed code stands in when there is no cause, so the badge and the report are never without
  // one.
  const code = cause ? formatErrorCode(cause.category) : 'SERVER/STARTUP_FAILED';
  // The panel hands this over as a function, so its own rendering does not ask the host for
  // diagnostics. The console lines are those of the latest rendering.
  const report = async () => {
    const lines = consoleMessages.map(({ text }) => text);
    // The reason goes last because the report keeps only the end of the log. At the front, a long
    // console output would push it out.
    const log = failure ? [...lines, `ERROR: ${reasonOf(failure)}`] : lines;
    const diagnostics = await host()
      .getSystemDiagnostics()
      .then(
        (details) => formatDiagnosticsMarkdown(details),
        () => undefined, // the report is useful without this part too
      );
    // Undefined diagnostics are left out by errorReport, so a failed request shortens the report
    // but does not prevent it.
    return errorReport({ title, code, description }, { log, diagnostics });
  };
  // The raw reason appears only when there is no cause, since the general description says nothing
  // specific. The alert role lets screen readers announce the panel when it appears.
  return (
    <section role="alert" className="flex animate-appear flex-col gap-4 border-t bg-danger/5 p-5">
      <div className="flex gap-3">
        <CircleAlert className="mt-0.5 size-4 shrink-0 text-danger" aria-hidden />
        <div className="selectable flex min-w-0 flex-1 flex-col gap-1">
          <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
            <h2 className="text-base font-semibold">{title}</h2>
            <Badge className="font-mono">{code}</Badge>
          </div>
          <p className="break-words text-muted">{description}</p>
          {!cause && failure && <p className="break-words text-xs text-muted">{reasonOf(failure)}</p>}
        </div>
      </div>
      {others.length > 0 && (
        <div className="selectable flex flex-col gap-2 pl-7">
          <h3 className="text-xs font-medium text-muted">{t('serverStartup.error.otherCausesDetected')}</h3>
          <ul className="flex flex-col gap-2">
            {others.map((other) => (
              <li key={other.category} className="text-xs">
                <div className="flex flex-wrap items-center gap-x-3">
                  <strong className="font-medium">{other.title}</strong>
                  <Badge className="font-mono">{formatErrorCode(other.category)}</Badge>
                </div>
                <p className="text-muted">{other.description}</p>
              </li>
            ))}
          </ul>
        </div>
      )}
      <div className="flex flex-col gap-2 pl-7">
        <div className="flex flex-wrap gap-2">
          <Button variant="main" onClick={() => void useServerStartupStore.getState().handleRetry(serverId)}>
            <RotateCw aria-hidden />
            {t('serverStartup.error.tryAgain')}
          </Button>
          <Button onClick={changeChoices}>
            <SlidersHorizontal aria-hidden />
            {t('serverStartup.error.changeChoices')}
          </Button>
        </div>
        {/* Help has a row of its own, because one row has no room for all four buttons. */}
        <div className="flex flex-wrap gap-2">
          <CopyReportButton report={report} />
          <Button variant="quiet" onClick={() => openProductPage('website', '/discord')}>
            <MessagesSquare aria-hidden />
            {t('common:errorPanel.discordSupport')}
          </Button>
        </div>
      </div>
    </section>
  );
}
