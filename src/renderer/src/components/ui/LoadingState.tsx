import { cx } from '../../lib/cx';
import { useTranslation } from '../../locales/useTranslation';
import { BOAT } from './pictures/scenes';
import { ScreenState, type ScreenStateProps } from './ScreenState';

/** Appears after a short delay, so that fast loading does not flicker. */
export function LoadingState({ title, className, ...rest }: Partial<ScreenStateProps>) {
  const { t } = useTranslation('common');
  return (
    <ScreenState
      {...rest}
      role="status"
      title={title ?? t('common.loading')}
      className={cx('animate-appear-late', className)}
      picture={BOAT}
    />
  );
}
