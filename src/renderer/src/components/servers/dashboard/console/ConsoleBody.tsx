import { useLayoutEffect, useRef } from 'react';
import { useTranslation } from '../../../../locales/useTranslation';
import { EmptyState } from '../../../ui/EmptyState';
import { LoadingState } from '../../../ui/LoadingState';
import { ConsoleCommandBar } from './ConsoleCommandBar';
import type { InsightAction } from './insight-rules';
import { LogInsightsBanner } from './LogInsightsBanner';
import { LogSearchBar } from './LogSearchBar';
import { LogView } from './LogView';
import type { Console } from './useConsole';

interface Props {
  readonly console: Console;
  /** Another view of the same console stands in front of this one. */
  readonly isBehind?: boolean;
  readonly hasInsightsExpanded?: boolean;
  readonly onAction: (action: InsightAction) => void;
}

/** What every view of the console has below its header. */
export function ConsoleBody({ console, isBehind = false, hasInsightsExpanded, onAction }: Props) {
  const { t } = useTranslation('dashboard');
  const { log, search, searchInput, commandInput, commandLine, selectedFile } = console;
  const isFiltered = console.filter !== 'all' || !!search;

  // Whoever opens the search, or comes back to it from the view in front, wants to type.
  const isSearching = search !== undefined && !isBehind;
  const wasSearching = useRef(false);
  useLayoutEffect(() => {
    if (isSearching && !wasSearching.current) searchInput.current?.select();
    wasSearching.current = isSearching;
  }, [isSearching, searchInput]);

  return (
    <>
      {isSearching && (
        <div className="px-3 pt-3">
          <LogSearchBar
            inputRef={searchInput}
            value={search}
            onChange={console.setSearch}
            onClose={console.closeSearch}
          />
        </div>
      )}
      <LogInsightsBanner
        insights={console.insights}
        defaultExpanded={hasInsightsExpanded}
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
      {commandLine && !isBehind && <ConsoleCommandBar inputRef={commandInput} {...commandLine} />}
    </>
  );
}
