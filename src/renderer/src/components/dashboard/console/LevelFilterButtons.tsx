/*
 * Renders a row of buttons that choose which log level is shown, each labelled with its number of
 * lines. The choice is held by the parent: `value` marks the pressed button, and a click only
 * reports the new filter.
 */
import { memo } from 'react';
import { cx } from '../../../lib/cx';
import { isSameData } from '../../../lib/sameData';
import { useTranslation } from '../../../locales/useTranslation';
import type { LevelFilter } from './logFilter';

/**
 * The order of the keys is the order of the buttons. `satisfies` demands a label for every
 * `LevelFilter` but keeps the literal keys.
 */
const LABELS = {
  all: 'logs.filterAll',
  error: 'logs.filterErrors',
  warn: 'logs.filterWarnings',
  info: 'logs.filterInfo',
} as const satisfies Readonly<Record<LevelFilter, string>>;

interface Props {
  readonly counts: Readonly<Record<LevelFilter, number>>;
  readonly value: LevelFilter;
  readonly onValueChange: (filter: LevelFilter) => void;
}

/**
 * `isSameData` replaces React's shallow comparison of the props and decides when rendering can be
 * skipped.
 */
export const LevelFilterButtons = memo(function LevelFilterButtons({ counts, value, onValueChange }: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <div className="flex gap-0.5 rounded-lg border bg-card p-0.5">
      {(Object.keys(LABELS) as LevelFilter[]).map((filter) => (
        <button
          key={filter}
          type="button"
          aria-pressed={filter === value}
          onClick={() => onValueChange(filter)}
          className={cx(
            'h-7 rounded-md px-2.5 font-medium whitespace-nowrap transition-colors',
            filter === value ? 'bg-raised' : 'text-muted hover:text-text',
          )}
        >
          {t(LABELS[filter], { count: counts[filter] })}
        </button>
      ))}
    </div>
  );
}, isSameData);
