/*
 * Shows the console output of a creation behind a toggle and keeps the newest line in view.
 * Whether it is open lives in the startup store, per server, while following the output is local
 * state of the opened panel. New lines or an error scroll to the end as long as the user has not
 * scrolled up. Scrolling back to the end, or the button for it, resumes the following.
 */
import { ArrowDown, ChevronDown, SquareTerminal } from 'lucide-react';
import { memo, type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import { SCROLL_BOTTOM_THRESHOLD } from '../../../lib/console-limits';
import { cx } from '../../../lib/cx';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import type { InstallState, StartupConsoleMessage } from '../../../stores/install-state';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { Button } from '../../ui/Button';
import { ScrollArea } from '../../ui/ScrollArea';
import { useFailureTexts } from './useFailureTexts';

interface Props {
  readonly install: Pick<InstallState, 'serverId' | 'showConsole' | 'consoleMessages' | 'failure'>;
  /** Shown at the end of the row with the toggle. */
  readonly children: ReactNode;
}

/** The console output of the new server, hidden until the user opens it. */
export function ServerConsole({ install, children }: Props) {
  const { serverId, showConsole, consoleMessages, failure } = install;
  const { t } = useTranslation('setup');
  const { reasonOf } = useFailureTexts();
  // Connects the toggle with the panel for screen readers. The element with this id is rendered
  // even when the console is closed, so the reference does not point to nothing.
  const panel = useId();
  // The lines are mounted only while the console is open. Each opening therefore starts with
  // following switched on and scrolls to the newest line, even if the user had scrolled up before
  // closing it.
  return (
    <section className="border-t">
      <div className="flex justify-between p-2">
        <Button
          variant="quiet"
          aria-expanded={showConsole}
          aria-controls={panel}
          onClick={() => useServerStartupStore.getState().setShowConsole(serverId, !showConsole)}
        >
          <SquareTerminal aria-hidden />
          {t(showConsole ? 'serverStartup.hideConsole' : 'serverStartup.showConsole')}
          <ChevronDown className={cx('transition-transform', showConsole && 'rotate-180')} aria-hidden />
        </Button>
        {children}
      </div>
      <div id={panel}>
        {showConsole && <Lines lines={consoleMessages} error={failure && reasonOf(failure)} />}
      </div>
    </section>
  );
}

interface LinesProps {
  readonly lines: readonly StartupConsoleMessage[];
  /** Why the creation has stopped, shown as the last line. */
  readonly error: string | undefined;
}

function Lines({ lines, error }: LinesProps) {
  const { t } = useTranslation('setup');
  // The outer element is brought into the window, and the inner one scrolls the lines. They must
  // stay separate, because each effect below moves a different one.
  const panel = useRef<HTMLDivElement>(null);
  const viewport = useRef<HTMLDivElement>(null);
  const [isFollowing, setIsFollowing] = useState(true);

  // In a small window, the console would open below the visible part.
  useLayoutEffect(() => {
    // The block option 'nearest' moves the page only as far as needed, and not at all if the panel
    // is already visible. It runs once per opening, so later lines do not pull the page back.
    panel.current?.scrollIntoView({ block: 'nearest' });
  }, []);

  // The full height is more than the largest possible scroll position, and the browser limits it
  // to the end.
  const scrollToEnd = () => viewport.current?.scrollTo(0, viewport.current.scrollHeight);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new line to scroll to it.
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so a new line does not appear below the edge
    // first. The button for the end only sets isFollowing, and this effect then does the
    // scrolling.
    if (isFollowing) scrollToEnd();
  }, [lines, error, isFollowing]);
  const updateFollowing = () => {
    if (!viewport.current) return;
    const { scrollTop, clientHeight, scrollHeight } = viewport.current;
    // The threshold lets a position slightly above the end still count as the end. With a height
    // of 224 and a content of 1000, the end is at 776, and following stays on from 776 minus the
    // threshold.
    setIsFollowing(scrollTop + clientHeight >= scrollHeight - SCROLL_BOTTOM_THRESHOLD);
  };

  // The scroll happens in the viewport inside, and React does not bubble scroll events, so the
  // outer element has to listen in the capture phase.
  return (
    <div
      ref={panel}
      className="animate-appear rounded-b-xl border-t bg-surface"
      onScrollCapture={updateFollowing}
    >
      <div className="flex h-9 items-center justify-between pr-2 pl-5">
        <h2 className="text-xs font-medium text-muted">{t('serverStartup.consoleTitle')}</h2>
        {!isFollowing && (
          <Button size="small" variant="quiet" onClick={() => setIsFollowing(true)}>
            <ArrowDown aria-hidden />
            {t('serverStartup.scrollToBottom')}
          </Button>
        )}
      </div>
      <ScrollArea viewportRef={viewport} className="h-56">
        <div className="selectable px-5 pb-4 font-mono text-xs break-words whitespace-pre-wrap">
          {lines.length === 0 && !error && (
            <p className="text-muted italic">{t('serverStartup.waitingForOutput')}</p>
          )}
          {lines.map((line) => (
            <Line key={line.id} line={line} />
          ))}
          {error && <p className="text-danger">{t('serverStartup.errorPrefix', { text: error })}</p>}
        </div>
      </ScrollArea>
    </div>
  );
}

/**
 * With memo and the id as key, an added line does not render the earlier ones again, as long as
 * their message objects stay the same.
 */
const Line = memo(({ line }: { readonly line: StartupConsoleMessage }) => (
  <p>{useHostTexts().consoleText(line)}</p>
));
