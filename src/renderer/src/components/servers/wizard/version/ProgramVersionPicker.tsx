/*
 * Shows the versions of one server program as a row of radio buttons in a small scroll area. The
 * caller owns the chosen value; only the number of rendered entries is kept here, and it grows as
 * the user scrolls towards the end. When a list arrives, the area jumps to the chosen entry, which
 * works only because that entry is always among the rendered ones.
 */
import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { cx } from '../../../../lib/cx';
import { failureText } from '../../../../lib/failure-text';
import { useTranslation } from '../../../../locales/useTranslation';
import { ScrollArea } from '../../../ui/ScrollArea';
import { Skeleton } from '../../../ui/Skeleton';
import type { ProgramVersion } from './sources';
import type { ProgramList } from './useVersionLists';

interface Props {
  readonly program: ProgramList;
  readonly value: ProgramVersion['value'] | undefined;
  readonly onValueChange: (value: ProgramVersion['value']) => void;
  /** The number of visible rows. In a low window it is always one. */
  readonly rows: 1 | 2;
}

/**
 * A button is 7 units high and the gap between rows is 1.5, so two rows need 7 + 1.5 + 7 = 15.5.
 */
const HEIGHTS = { 1: 'h-7', 2: 'h-15.5 [@media(max-height:700px)]:h-7' } as const;
/** Some Paper versions have five hundred builds, but users rarely need more than the latest ones. */
const SHOWN_COUNT = 40;
const PLACEHOLDERS = Array.from({ length: 10 }, (_, index) => index);

/** The builds, loaders or installers for the chosen version. The first is nearly always the right one. */
export function ProgramVersionPicker({ program, value, onValueChange, rows }: Props) {
  const { t } = useTranslation('setup');
  // Names the radio group and its label. Several pickers can be visible together, and with a
  // shared name the browser would treat their buttons as one group.
  const name = useId();
  const { label, numberLabel, list } = program;
  const area = useRef<HTMLDivElement>(null);
  const { entries } = list;
  const [requestedCount, setRequestedCount] = useState(SHOWN_COUNT);
  // Is -1 when the value is not in the list, which is harmless below: the larger of 40 and 39 is
  // still 40.
  const chosenAt = entries?.findIndex((entry) => entry.value === value) ?? 0;
  // Reaches past the chosen entry however old it is. With the choice at index 100, 140 entries are
  // rendered, so there is a button to scroll to.
  const shown = entries?.slice(0, Math.max(requestedCount, chosenAt + SHOWN_COUNT));

  // The listener is added once. It needs no current state, because the count is raised from its
  // previous value, and the cleanup uses the same element that got the listener.
  useEffect(() => {
    const viewport = area.current;
    const showMore = () => {
      // Counts from the top edge of the visible part to the end of the content, so the visible
      // rows are included in the 200 pixels below.
      const left = (viewport?.scrollHeight ?? 0) - (viewport?.scrollTop ?? 0);
      if (left < 200) setRequestedCount((before) => before + SHOWN_COUNT);
    };
    viewport?.addEventListener('scroll', showMore);
    return () => viewport?.removeEventListener('scroll', showMore);
  }, []);

  // Scrolls to an older version that the user has chosen.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs only when the list has loaded.
  useLayoutEffect(() => {
    // offsetTop is measured from the radiogroup, as that is the nearest positioned element;
    // without its relative class the number would refer to something further out. A layout effect
    // runs before the browser paints, so the jump is not seen.
    const chosen = area.current?.querySelector<HTMLElement>('label:has(:checked)');
    if (area.current && chosen) area.current.scrollTop = chosen.offsetTop;
  }, [entries]);

  // Loaded entries take precedence over a problem, so a list stays usable even if a problem is
  // also recorded. Without entries there are placeholders, or the reason once there is a problem;
  // an empty list gets a text of its own.
  return (
    // A low window needs the space for the versions above.
    <div className="flex flex-col gap-1.5 [@media(max-height:700px)]:flex-row [@media(max-height:700px)]:items-center [@media(max-height:700px)]:gap-3">
      <div id={`${name}-label`} className="shrink-0 text-xs text-muted">
        {t(label)}
      </div>
      <ScrollArea viewportRef={area} className={cx('w-full min-w-0', HEIGHTS[rows])}>
        <div
          role="radiogroup"
          aria-labelledby={`${name}-label`}
          aria-busy={!entries && !list.problem}
          className="relative flex flex-wrap gap-1.5"
        >
          {shown?.map(({ value: own, label: version, stable }) => (
            <label
              key={own}
              title={stable ? undefined : t('setup.version.unstable')}
              className={cx(
                'relative flex h-7 cursor-pointer items-center rounded-md border px-2.5 text-xs font-medium whitespace-nowrap transition-colors has-focus-visible:border-accent',
                own === value
                  ? 'border-transparent bg-accent-soft text-accent'
                  : 'border-line-strong text-muted hover:bg-raised hover:text-text',
              )}
            >
              <input
                type="radio"
                name={name}
                checked={own === value}
                onChange={() => onValueChange(own)}
                className="absolute inset-0 cursor-pointer appearance-none rounded-md focus-visible:-outline-offset-2"
              />
              {numberLabel ? t(numberLabel, { build: version }) : version}
              {!stable && (
                <span className="ml-1.5 size-1.5 rounded-full bg-starting">
                  <span className="sr-only">{t('setup.version.unstable')}</span>
                </span>
              )}
            </label>
          ))}
          {!entries &&
            !list.problem &&
            PLACEHOLDERS.map((index) => <Skeleton key={index} className="h-7 w-20" />)}
          {!entries && list.problem !== undefined && (
            <span className="text-xs/7 text-muted">{failureText(list.problem)}</span>
          )}
          {entries?.length === 0 && (
            <span className="text-xs/7 text-muted">{t('setup.version.noVersionFound')}</span>
          )}
        </div>
      </ScrollArea>
    </div>
  );
}
