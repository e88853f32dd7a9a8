/*
 * Shows a row of page buttons between a previous and a next button. It keeps no state: a click
 * only reports the wanted page, and the row changes when the parent passes a new `page`.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { cx } from '../../lib/cx';
import { useTranslation } from '../../locales/useTranslation';
import { Button } from './Button';
import { pagesAround } from './pager-rules';

interface Props {
  /** Starts at 1. */
  readonly page: number;
  readonly pageCount: number;
  /**
   * Also called with the current page when its own button is clicked.
   */
  readonly onPageChange: (page: number) => void;
  readonly className?: string;
}

export function Pager({ page, pageCount, onPageChange, className }: Props) {
  const { t } = useTranslation('common');
  // Builds both outer buttons; the target page decides the direction of the icon and whether the
  // button is disabled. On page 1 of 5 the previous button targets 0 and is disabled, and on page
  // 5 the next one targets 6.
  const turn = (to: number, label: string) => (
    <Button
      square
      size="small"
      variant="quiet"
      aria-label={label}
      disabled={to < 1 || to > pageCount}
      onClick={() => onPageChange(to)}
    >
      {to < page ? <ChevronLeft aria-hidden /> : <ChevronRight aria-hidden />}
    </Button>
  );
  return (
    <nav
      aria-label={t('common.pagination.pagination')}
      className={cx('flex items-center justify-center gap-0.5', className)}
    >
      {turn(page - 1, t('common.pagination.previousAria'))}
      {pagesAround(page, pageCount).map((number) => (
        <Button
          key={number}
          size="small"
          variant={number === page ? 'soft' : 'quiet'}
          aria-label={t('common.pagination.page', { number })}
          aria-current={number === page ? 'page' : undefined}
          onClick={() => onPageChange(number)}
          className="min-w-7 px-1.5 tabular-nums"
        >
          {number}
        </Button>
      ))}
      {turn(page + 1, t('common.pagination.nextAria'))}
    </nav>
  );
}
