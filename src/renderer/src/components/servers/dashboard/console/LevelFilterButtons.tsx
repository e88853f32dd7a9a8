/*
 * Turns the table of levels into options for SegmentedButtons, one for each key, and puts the
 * number of lines at that level into each label. The chosen value and its change handler pass
 * through untouched, so the choice itself is held by the parent.
 */
import { memo } from 'react';
import { isSameData } from '../../../../lib/same-data';
import { useTranslation } from '../../../../locales/useTranslation';
import { SegmentedButtons } from '../SegmentedButtons';
import type { LevelFilter } from './log-filter';

/**
 * The order of the keys is the order of the buttons. A LevelFilter value without an entry here
 * fails the type check.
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

export const LevelFilterButtons = memo(function LevelFilterButtons({ counts, ...choice }: Props) {
  const { t } = useTranslation('dashboard');
  const options = (Object.keys(LABELS) as LevelFilter[]).map((value) => ({
    value,
    label: t(LABELS[value], { count: counts[value] }),
  }));
  return <SegmentedButtons options={options} {...choice} />;
}, isSameData);
