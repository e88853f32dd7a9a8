import { useDeferredValue, useLayoutEffect, useRef, useState } from 'react';
import { useHostTexts } from '../../locales/useHostTexts';
import { useTranslation } from '../../locales/useTranslation';
import { ScrollArea } from '../ui/ScrollArea';
import { useClientLaunch } from './client-launch';

const NEAR_BOTTOM_PX = 48;

/** The last output of the launcher and the game. Scrolled to its end, it follows new lines. */
export function LaunchLog() {
  const { t } = useTranslation('common');
  const { stageText } = useHostTexts();
  // A game with many mods writes thousands of lines a second.
  const lines = useDeferredValue(useClientLaunch((state) => state.lines));
  const viewport = useRef<HTMLDivElement>(null);
  const [isFollowing, setIsFollowing] = useState(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new line to scroll to it.
  useLayoutEffect(() => {
    if (isFollowing) viewport.current?.scrollTo(0, viewport.current.scrollHeight);
  }, [lines, isFollowing]);
  const updateFollowing = () => {
    if (!viewport.current) return;
    const { scrollTop, clientHeight, scrollHeight } = viewport.current;
    setIsFollowing(scrollHeight - scrollTop - clientHeight < NEAR_BOTTOM_PX);
  };
  return (
    <div onScrollCapture={updateFollowing} className="flex min-h-0 flex-1 flex-col">
      <ScrollArea viewportRef={viewport} className="min-h-0 flex-1 rounded-lg border bg-background">
        <div
          role="log"
          aria-live="off"
          aria-label={t('joining.log')}
          className="selectable px-3 py-2 font-mono text-xs/5 wrap-anywhere whitespace-pre-wrap text-muted"
        >
          {lines.length === 0 && t('clientLaunch.starting')}
          {lines.map(({ id, log, phrase }) => (
            <p key={id}>{phrase ? stageText(phrase) : log}</p>
          ))}
        </div>
      </ScrollArea>
    </div>
  );
}
