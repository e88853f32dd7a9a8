/*
 * Renders one row of the step list: an icon for the status, the name of the step and, while it is
 * pending, the current activity with its progress. The parent passes the same details to each row,
 * and the status decides which row shows them. A pending step without details shows its own name
 * as the activity.
 */
import { Circle, CircleCheck, CircleX } from 'lucide-react';
import { memo } from 'react';
import type { Stage } from '#shared/texts/stages';
import { cx } from '../../../lib/cx';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import type { StatusDetails, StepStatus } from '../../../stores/install-state';
import { Progress } from '../../ui/Progress';
import { Spinner } from '../../ui/Spinner';

interface Props {
  readonly step: Stage;
  readonly status: StepStatus;
  /** The details of the current step. */
  readonly details: StatusDetails | undefined;
  /**
   * Counted from 1, unlike the index of the steps: the second of five steps has 2 here and 5 as
   * the total.
   */
  readonly current: number;
  readonly total: number;
}

/**
 * The satisfies check demands an icon for each status, so a new status cannot be forgotten here.
 */
const ICONS = {
  waiting: <Circle className="size-4 text-faint" aria-hidden />,
  pending: <Spinner className="text-accent" />,
  success: <CircleCheck className="size-4 text-online" aria-hidden />,
  error: <CircleX className="size-4 text-danger" aria-hidden />,
} as const satisfies Readonly<Record<StepStatus, unknown>>;

/** One step and its current activity. */
export const StatusMessage = memo(function StatusMessage(props: Props) {
  const { step, status, details, current, total } = props;
  const { t } = useTranslation('setup');
  const { stageText, consoleText } = useHostTexts();
  // Computed for each row, but used only by a pending one.
  const text = details ? consoleText(details) : stageText(step);
  // Three dots at the end are removed because the following text brings its own: 'Loading...'
  // becomes 'Loading' before the step count. The tooltip and the label of the bar keep the full
  // text. Comparing the percentage with undefined keeps a bar at 0 visible. The text as key
  // replaces the bar when the activity changes, so a new one does not move on from the old value.
  return (
    <li aria-current={status === 'pending' ? 'step' : undefined} className="flex gap-3">
      <span className="mt-0.5">{ICONS[status]}</span>
      <div className="min-w-0 flex-1">
        <p className={cx('font-medium', status === 'waiting' && 'text-muted')}>{stageText(step)}</p>
        {status === 'pending' && (
          // Reserves the height of the progress bar, which is not always there.
          <div className="h-7 text-xs text-muted">
            <p className="flex gap-3">
              <span className="min-w-0 flex-1 truncate" title={text}>
                {text.replace(/\.{3}$/, '') /* the progress text begins with these dots */}
                {t('serverStartup.stepProgress', { current, total })}
              </span>
              {details?.percent !== undefined && (
                <span className="font-medium text-text tabular-nums">{details.percent}%</span>
              )}
            </p>
            {details?.percent !== undefined && (
              <Progress key={text} label={text} value={details.percent} className="mt-1.5" />
            )}
          </div>
        )}
      </div>
    </li>
  );
});
