/*
 * Draws a small round dot without visible text, so one translated string serves as both its
 * accessible name and its hover title.
 */
import { cx } from '../../lib/cx';
import { useTranslation } from '../../locales/useTranslation';

/** Marks an unsaved change. */
export function ChangedDot({ className }: { readonly className?: string }) {
  const { t } = useTranslation('common');
  const text = t('common.unsavedChanges');
  return (
    <span
      role="img"
      aria-label={text}
      title={text}
      className={cx('inline-block size-1.5 shrink-0 rounded-full bg-starting', className)}
    />
  );
}
