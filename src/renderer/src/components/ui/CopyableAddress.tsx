import { Check, Copy } from 'lucide-react';
import { cx } from '../../lib/cx';
import { useTranslation } from '../../locales/useTranslation';
import { useCopy } from './useCopy';

interface Props {
  readonly address: string;
  /** Copied separately, since players enter it in a field of its own. */
  readonly port?: number;
  /** The kind of address, such as "Java". */
  readonly label?: string;
  /** Classes of the label, for example to give it a column width. */
  readonly labelClass?: string;
  readonly className?: string;
}

const PART = 'rounded-sm underline-offset-2 hover:underline';

/** An address for players. A click copies it and shows a check mark. */
export function CopyableAddress({ address, port, label, labelClass, className }: Props) {
  const { t } = useTranslation('dashboard');
  const { copied, copy } = useCopy();
  const fullAddress = port === undefined ? address : `${address}:${port}`;
  const title = label
    ? t('serverHeader.clickToCopyAddress', { type: label })
    : t('externalServerDetail.copyAddress');
  return (
    <span className={cx('inline-flex min-w-0 items-center gap-1.5 text-xs', className)}>
      {label && <span className={cx('shrink-0 text-muted', labelClass)}>{label}</span>}
      <span className="flex min-w-0 items-center gap-1 font-mono">
        <button
          type="button"
          // Without a port, the icon copies the same text, so the Tab key skips this button.
          tabIndex={port === undefined ? -1 : undefined}
          title={address}
          onClick={() => copy(address)}
          className={cx(PART, 'truncate')}
        >
          {address}
        </button>
        {port !== undefined && (
          <>
            <span className="text-muted">:</span>
            <button
              type="button"
              aria-label={`${t('tunnels.typeDialog.table.port')} ${port}`}
              onClick={() => copy(String(port))}
              className={cx(PART, 'shrink-0')}
            >
              {port}
            </button>
          </>
        )}
      </span>
      <button
        type="button"
        aria-label={title}
        title={title}
        onClick={() => copy(fullAddress)}
        className="grid size-6 shrink-0 place-items-center rounded-md text-muted transition-colors hover:bg-raised hover:text-text"
      >
        {copied === undefined ? (
          <Copy className="size-3.5" aria-hidden />
        ) : (
          <Check className="size-3.5 text-online" aria-hidden />
        )}
      </button>
      <span role="status" className="sr-only">
        {copied !== undefined && t('errorPanel.copied')}
      </span>
    </span>
  );
}
