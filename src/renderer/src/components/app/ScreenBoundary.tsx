import { Component, type ReactNode } from 'react';
import { useTranslation } from '../../locales/useTranslation';
import { FailedState } from '../ui/FailedState';

interface Props {
  readonly children: ReactNode;
}

/** Contains rendering errors of a screen, so that the rest of the window keeps working. */
export class ScreenBoundary extends Component<Props, { readonly failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return <ScreenFailed onRetry={() => this.setState({ failed: false })} />;
  }
}

function ScreenFailed({ onRetry }: { readonly onRetry: () => void }) {
  const { t } = useTranslation('common');
  return (
    <FailedState
      className="h-full"
      title={t('common.screenFailed.title')}
      description={t('common.screenFailed.description')}
      onRetry={onRetry}
    />
  );
}
