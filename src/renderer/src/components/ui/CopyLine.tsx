import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';
import { useTranslation } from '../../locales/useTranslation';
import { useCopy } from './useCopy';

interface Props {
  readonly label: string;
  readonly value: string;
  /** The copied text, if it differs from the displayed value. */
  readonly report?: string;
  /** Truncates the beginning instead of the end. */
  readonly isPath?: boolean;
  readonly badge?: ReactNode;
}

/** A label and a value. A click anywhere on the line copies the value. */
export function CopyLine({ label, value, report = value, isPath, badge }: Props) {
  const { t } = useTranslation('common');
  const { copied, copy } = useCopy();
  return (
    <button
      type="button"
      title={value}
      onClick={() => copy(report)}
      className={cx(
        'relative flex h-7 w-full items-center gap-2 rounded-md px-1.5 text-left text-xs transition-colors hover:bg-raised',
        copied !== undefined && 'bg-raised',
      )}
    >
      <span className="shrink-0 text-muted">{label}</span>
      <span className="ml-auto flex min-w-0 items-center gap-2 pl-4">
        {badge}
        <span dir={isPath ? 'rtl' : undefined} className="truncate font-mono">
          {isPath ? <bdi dir="ltr">{value}</bdi> : value}
        </span>
      </span>
      {copied !== undefined && <Check className="size-3.5 shrink-0 text-online" aria-hidden />}
      <span role="status" className="sr-only">
        {copied !== undefined && t('errorPanel.copied')}
      </span>
    </button>
  );
}
