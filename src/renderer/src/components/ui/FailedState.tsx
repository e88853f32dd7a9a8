/*
 * Builds on the shared screen state, adding a retry button in front of the caller's own action.
 * Role and picture follow the spread, so callers cannot replace them.
 */
import { useTranslation } from '../../locales/useTranslation';
import { Button } from './Button';
import { WRECK } from './pictures/scenes';
import { ScreenState, type ScreenStateProps } from './ScreenState';

interface Props extends ScreenStateProps {
  readonly onRetry?: () => void;
}

/** A failure in plain words, with a way to retry. */
export function FailedState({ onRetry, action, ...rest }: Props) {
  const { t } = useTranslation('common');
  // Stays undefined without `onRetry`; if `action` is missing too, no empty fragment is passed on.
  const retry = onRetry && (
    <Button variant="soft" onClick={onRetry}>
      {t('errorPanel.tryAgain')}
    </Button>
  );
  return (
    <ScreenState
      {...rest}
      role="alert"
      picture={WRECK}
      action={
        (retry || action) && (
          <>
            {retry}
            {action}
          </>
        )
      }
    />
  );
}
