import { type ReactNode, useId } from 'react';
import { cx } from '../../lib/cx';
import { ChangedDot } from './ChangedDot';
import { Explanation } from './Explanation';
import { FieldContext } from './field-context';

interface Props {
  readonly label: string;
  readonly description?: ReactNode;
  /** A longer explanation, behind a question mark that appears on hover or focus. */
  readonly explanation?: ReactNode;
  /** Marks an unsaved change. */
  readonly changed?: boolean;
  /** Rows of 40 pixels without lines between them, for cards with many settings and 16 pixels of padding. */
  readonly low?: boolean;
  /** Places the control on its own line below the label. */
  readonly stacked?: boolean;
  /** One control. */
  readonly children: ReactNode;
}

/** One setting in a list: its label on the left, its control on the right. */
export function SettingRow(props: Props) {
  const { label, description, explanation, changed, low, stacked, children } = props;
  const id = useId();
  const wiring = {
    id,
    'aria-labelledby': `${id}-label`,
    'aria-describedby': description ? `${id}-description` : undefined,
  };
  return (
    <div
      className={cx(
        'group/row relative flex px-4',
        stacked ? 'flex-col gap-1.5' : 'items-center justify-between gap-6',
        low
          ? cx('transition-colors', stacked ? 'py-2' : 'min-h-10 py-1 hover:bg-raised/40')
          : 'min-h-14 border-b py-2.5 last:border-b-0',
      )}
    >
      <div className="min-w-0">
        <div className="flex items-center gap-2">
          {low && changed && <ChangedDot className="absolute left-1.5" />}
          <label id={`${id}-label`} htmlFor={id} className={low ? undefined : 'font-medium'}>
            {label}
          </label>
          {!low && changed && <ChangedDot />}
          {explanation && (
            <Explanation
              about={label}
              className="not-group-hover/row:not-group-focus-within/row:opacity-0 focus-visible:opacity-100"
            >
              {explanation}
            </Explanation>
          )}
        </div>
        {description && (
          <p id={`${id}-description`} className="text-xs text-muted">
            {description}
          </p>
        )}
      </div>
      <FieldContext value={wiring}>{children}</FieldContext>
    </div>
  );
}
