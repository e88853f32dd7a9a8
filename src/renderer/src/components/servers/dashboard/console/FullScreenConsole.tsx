/*
 * Shows the console in a dialog that covers most of the window. The filter, the search and the log
 * belong to the console object from the parent, so this component keeps no state and closing it
 * does not reset them. The header changes that object through its filter buttons, search bar and
 * actions, and ConsoleBody draws the rest from the same object.
 */
import { Dialog } from 'radix-ui';
import { useTranslation } from '../../../../locales/useTranslation';
import { Badge } from '../../../ui/Badge';
import { ConsoleBody } from './ConsoleBody';
import type { AdvicePlace, InsightAction } from './insight-rules';
import { LevelFilterButtons } from './LevelFilterButtons';
import { LogActions } from './LogActions';
import { LogSearchBar } from './LogSearchBar';
import type { Console } from './useConsole';

interface Props {
  readonly open: boolean;
  /**
   * LogActions receives this function as setFullScreen too, so its button and the dialog's own
   * ways of closing go through the same path.
   */
  readonly onOpenChange: (open: boolean) => void;
  readonly console: Console;
  readonly places: readonly AdvicePlace[];
  readonly onAction: (action: InsightAction) => void;
  readonly onShare: () => void;
}

export function FullScreenConsole(props: Props) {
  const { open, onOpenChange, console, places, onAction, onShare } = props;
  const { t } = useTranslation('dashboard');
  const { selectedFile, counts, filter, setFilter } = console;
  // The content lies inside the overlay because the overlay is the grid that centres it. The title
  // and description are hidden from view, but Radix uses them to name and describe the dialog for
  // screen readers.
  return (
    <Dialog.Root open={open} onOpenChange={onOpenChange}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-0 z-40 grid animate-appear place-items-center bg-[oklch(0_0_0/55%)]">
          <Dialog.Content
            onEscapeKeyDown={(event) => {
              // The first Escape closes the search, the next one the full-screen view.
              if (console.search === undefined) return;
              // Radix closes the dialog on Escape unless the event is prevented. The check above
              // compares with undefined because a search that is open but still without text must
              // also take the first Escape.
              event.preventDefault();
              console.closeSearch();
            }}
            className="flex h-[92vh] w-[96vw] flex-col rounded-xl border border-line-strong bg-surface shadow-card outline-none"
          >
            <Dialog.Title className="sr-only">
              {t('logs.fullscreenTitle', { file: selectedFile })}
            </Dialog.Title>
            <Dialog.Description className="sr-only">{t('logs.fullscreenDescription')}</Dialog.Description>
            <header className="flex flex-wrap items-center gap-2 border-b px-3 py-2">
              <span className="min-w-0 truncate px-1 font-medium">{selectedFile}</span>
              {console.isCrashReport && <Badge tone="danger">{t('logs.badgeCrashReport')}</Badge>}
              <Badge>{t('logs.linesCount', { count: console.foundCount })}</Badge>
              <LevelFilterButtons counts={counts} value={filter} onValueChange={setFilter} />
              {console.search !== undefined && <LogSearchBar console={console} />}
              <LogActions {...console.actions} share={onShare} isFullScreen setFullScreen={onOpenChange} />
            </header>
            <ConsoleBody console={console} hasInsightsExpanded={false} places={places} onAction={onAction} />
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
