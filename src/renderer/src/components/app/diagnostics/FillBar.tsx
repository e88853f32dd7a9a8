import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { useCopy } from '../../ui/useCopy';

const TONES = { accent: 'bg-accent', warning: 'bg-starting', danger: 'bg-danger' } as const;

interface Props {
  readonly label: string;
  /** Shown beside the label. A long path loses its beginning, because its end says more. */
  readonly note: string;
  /** In percent; without it there is no bar. */
  readonly used?: number;
  readonly tone?: keyof typeof TONES;
  readonly value: string;
  /** The text that a click copies. */
  readonly report: string;
  readonly hint: string;
}

/** The usage of a resource as a bar and as text. */
export function FillBar({ label, note, used, tone = 'accent', value, report, hint }: Props) {
  const { t } = useTranslation('common');
  const { copied, copy } = useCopy();
  return (
    <button
      type="button"
      title={hint}
      onClick={() => copy(report)}
      className={cx(
        'relative flex flex-col gap-1 rounded-md px-1.5 py-1 text-left text-xs transition-colors hover:bg-raised',
        copied !== undefined && 'bg-raised',
      )}
    >
      <span className="flex justify-between gap-4 text-muted">
        <span className="shrink-0">{label}</span>
        <span dir="rtl" className="truncate">
          <bdi dir="ltr">{note}</bdi>
        </span>
      </span>
      {used !== undefined && (
        <span aria-hidden className="h-1.5 overflow-hidden rounded-full bg-raised">
          <span className={cx('block h-full rounded-full', TONES[tone])} style={{ width: `${used}%` }} />
        </span>
      )}
      <span className="truncate font-mono">{value}</span>
      <span role="status" className="sr-only">
        {copied !== undefined && t('errorPanel.copied')}
      </span>
    </button>
  );
}
