import { useTranslation } from '../../locales/useTranslation';
import { Button } from './Button';
import { DARK_LIGHTHOUSE } from './pictures/scenes';
import { ScreenState } from './ScreenState';

interface Props {
  readonly onRetry: () => void;
  /** Why the screen needs the internet, if the general text does not fit. */
  readonly description?: string;
  readonly className?: string;
}

/** Shown when a service cannot be reached. */
export function OfflineState({ onRetry, description, className }: Props) {
  const { t } = useTranslation('common');
  return (
    <ScreenState
      role="status"
      picture={DARK_LIGHTHOUSE}
      // One unreachable service does not mean that the computer is offline.
      title={t(navigator.onLine ? 'common.offline.silentTitle' : 'common.offline.title')}
      description={description ?? t('common.offline.description')}
      action={
        <Button variant="soft" onClick={onRetry}>
          {t('errorPanel.tryAgain')}
        </Button>
      }
      className={className}
    />
  );
}
