import { Component, type ReactNode } from 'react';
import { toast } from 'sonner';
import { t } from '../../locales/i18n';

interface Props {
  readonly children: ReactNode;
  /** A change of this value renders the failed content again. */
  readonly retryOn?: unknown;
  readonly onFailure?: () => void;
}

/** Contains rendering errors of a dialog or banner, so that the rest of the window keeps working. */
export class DialogBoundary extends Component<Props, { readonly failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch() {
    toast.error(t('common.screenFailed.title'), {
      id: 'dialog failed',
      description: t('common.screenFailed.description'),
    });
    this.props.onFailure?.();
  }

  override componentDidUpdate({ retryOn }: Props) {
    if (this.state.failed && retryOn !== this.props.retryOn) this.setState({ failed: false });
  }

  override render() {
    return this.state.failed ? null : this.props.children;
  }
}
