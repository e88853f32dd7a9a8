import { useTranslation } from '../../locales/useTranslation';
import { Button } from './Button';
import { DARK_LIGHTHOUSE } from './pictures/scenes';
import { ScreenState } from './ScreenState';

interface Props {
  readonly onRetry: () => void;
  /** What the screen needs the internet for, where the general sentence would not do. */
  readonly description?: string;
  readonly className?: string;
}

/** In place of what a service would have said. */
export function OfflineState({ onRetry, description, className }: Props) {
  const { t } = useTranslation('common');
  return (
    <ScreenState
      role="status"
      picture={DARK_LIGHTHOUSE}
      // One silent service does not mean that there is no connection.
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
