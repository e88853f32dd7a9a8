/*
 * Shows a question mark button whose tooltip holds the explanation. The same children take two
 * paths: as they are into the tooltip, and through `extractText` into the button's description, so
 * that assistive technology gets the text without the tooltip being open.
 */
import { CircleQuestionMark } from 'lucide-react';
import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';
import { extractText } from '../../lib/extract-text';
import { useTranslation } from '../../locales/useTranslation';
import { Tooltip } from './Tooltip';

interface Props {
  /** The name of the explained setting, as shown on the screen. */
  readonly about: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** A longer explanation behind a question mark. */
export function Explanation({ about, className, children }: Props) {
  const { t } = useTranslation('common');
  // `opensOnPress` matters because the button has no click handler of its own.
  return (
    <Tooltip text={children} opensOnPress>
      <button
        type="button"
        aria-label={t('common.moreAbout', { name: about })}
        aria-description={extractText(children)}
        className={cx('shrink-0 rounded-full text-muted transition-colors hover:text-text', className)}
      >
        <CircleQuestionMark className="size-3.5" aria-hidden />
      </button>
    </Tooltip>
  );
}
