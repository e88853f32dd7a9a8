import { useTranslation } from '../../locales/useTranslation';
import { Button } from './Button';
import { WRECK } from './pictures/scenes';
import { ScreenState, type ScreenStateProps } from './ScreenState';

interface Props extends ScreenStateProps {
  readonly onRetry?: () => void;
}

/** Something went wrong: what, in words that help, and the way to try it again. */
export function FailedState({ onRetry, action, ...rest }: Props) {
  const { t } = useTranslation('common');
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
