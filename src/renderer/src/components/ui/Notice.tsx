import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';
import { useTranslation } from '../../locales/useTranslation';
import { Button } from './Button';

const TONES = {
  plain: { icon: Info, text: '', iconText: 'text-muted', frame: 'border-line-strong bg-card' },
  success: {
    icon: CircleCheck,
    text: 'text-online',
    iconText: 'text-online',
    frame: 'border-online/40 bg-online/10',
  },
  warning: {
    icon: TriangleAlert,
    text: 'text-starting',
    iconText: 'text-starting',
    frame: 'border-starting/40 bg-starting/10',
  },
  error: {
    icon: CircleAlert,
    text: 'text-danger',
    iconText: 'text-danger',
    frame: 'border-danger/40 bg-danger/10',
  },
} as const;

/**
 * A separate box, the last part of a Card, the strip below the title bar, or a line of text without a border.
 */
const FORMS = {
  box: 'items-start gap-2.5 rounded-xl border p-4',
  foot: 'items-start gap-2.5 rounded-b-[11px] border-t p-4',
  strip: 'min-h-10 items-center gap-3 border-b border-line bg-surface py-0.5 pr-2 pl-5',
  line: 'min-h-5 items-start gap-2',
} as const;

interface Props {
  readonly tone?: keyof typeof TONES;
  readonly form?: keyof typeof FORMS;
  readonly title: ReactNode;
  /** The details. Less important paragraphs use `text-muted`. */
  readonly children?: ReactNode;
  /** Replaces the icon of the tone. */
  readonly icon?: ReactNode;
  /** One button that solves the problem. */
  readonly action?: ReactNode;
  /** Adds a close button. */
  readonly onDismiss?: () => void;
  readonly className?: string;
}

/** An important message, placed beside the element that it is about. */
export function Notice(props: Props) {
  const { tone = 'plain', form = 'box', title, children, icon, action, onDismiss, className } = props;
  const { t } = useTranslation('common');
  const { icon: Icon, text, iconText, frame } = TONES[tone];
  const isStacked = form === 'box' || form === 'foot';
  return (
    <div
      role={tone === 'error' ? 'alert' : 'status'}
      data-notice={form === 'foot' ? tone : undefined}
      className={cx('flex', FORMS[form], isStacked && frame, className)}
    >
      <span aria-hidden className={cx('shrink-0 [&>svg]:size-4', form !== 'strip' && 'mt-0.5', iconText)}>
        {icon ?? <Icon />}
      </span>
      <div
        className={cx(
          'selectable min-w-0 flex-1',
          // The details move below the title when both do not fit on one line.
          form === 'strip' && 'flex flex-wrap items-center gap-x-2 whitespace-nowrap',
        )}
      >
        <strong
          className={cx(
            'font-semibold',
            form === 'strip' ? 'inline-flex min-w-0 items-center gap-2' : text,
            form === 'line' && 'mr-2 text-xs/5',
            isStacked && 'block',
          )}
        >
          {title}
        </strong>
        {children && (
          <div
            title={form === 'strip' && typeof children === 'string' ? children : undefined}
            className={cx(
              isStacked && 'flex flex-col gap-1 text-xs',
              form === 'strip' && 'truncate text-muted',
              form === 'line' && 'inline text-xs/5 text-muted',
            )}
          >
            {children}
          </div>
        )}
      </div>
      {action && <div className="shrink-0 self-center">{action}</div>}
      {onDismiss && (
        <Button
          square
          variant="quiet"
          size={form === 'strip' ? 'normal' : 'small'}
          aria-label={t('common.close')}
          onClick={onDismiss}
          className={cx(isStacked && '-mt-1 -mr-1', form === 'line' && '-my-1')}
        >
          <X aria-hidden />
        </Button>
      )}
    </div>
  );
}
