/*
 * Puts together the advice banner, the log and the command bar from one console object. A jump
 * from the banner goes to the log through log.jumpTo, and actions go up to the parent. The one
 * thing kept here is a ref that carries the focus from one command bar to the next.
 */
import { useRef } from 'react';
import { useTranslation } from '../../../../locales/useTranslation';
import { EmptyState } from '../../../ui/EmptyState';
import { LoadingState } from '../../../ui/LoadingState';
import { ConsoleCommandBar } from './ConsoleCommandBar';
import type { AdvicePlace, InsightAction } from './insight-rules';
import { LogInsightsBanner } from './LogInsightsBanner';
import { LogView } from './LogView';
import type { Console } from './useConsole';

interface Props {
  readonly console: Console;
  /** The full-screen view covers this one. */
  readonly isBehind?: boolean;
  readonly hasInsightsExpanded?: boolean;
  readonly places: readonly AdvicePlace[];
  readonly onAction: (action: InsightAction) => void;
}

/** The content that all console views share below their header. */
export function ConsoleBody({ console, isBehind = false, hasInsightsExpanded, places, onAction }: Props) {
  const { t } = useTranslation('dashboard');
  const { log, search, commandInput, commandLine, selectedFile } = console;
  // The command bar unmounts when commandLine goes away, so a ref inside it would be lost. On
  // unmount the bar stores the log that took over the focus here, and the next bar reads it when
  // it mounts.
  const standIn = useRef<Element>(null);
  // An open search without text does not count as a filter, so an empty log is then described as
  // having no output.
  const isFiltered = console.filter !== 'all' || !!search;

  // Rows are checked before isLoading, so lines that are already there stay visible during
  // loading. The file is the key of LogView, so another file gets a new view without the state of
  // the last one.
  return (
    <>
      <LogInsightsBanner
        insights={console.insights}
        defaultExpanded={hasInsightsExpanded}
        places={places}
        onJumpToLine={log.jumpTo}
        onAction={onAction}
      />
      {log.rows.length > 0 ? (
        <LogView
          key={selectedFile}
          log={log}
          label={selectedFile}
          setFollowing={console.setFollowing}
          isBehind={isBehind}
        />
      ) : console.isLoading ? (
        <LoadingState title={t('logs.loadingContent')} className="min-h-0 flex-1" />
      ) : (
        <EmptyState
          className="min-h-0 flex-1"
          title={t(isFiltered ? 'logs.noMatchingEntries' : 'logs.noOutputRecorded')}
        />
      )}
      {commandLine && !isBehind && (
        <ConsoleCommandBar inputRef={commandInput} standIn={standIn} {...commandLine} />
      )}
    </>
  );
}
