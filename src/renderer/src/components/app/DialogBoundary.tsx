import { Component, type ReactNode } from 'react';
import { toast } from 'sonner';
import { t } from '../../locales/i18n';

interface Props {
  readonly children: ReactNode;
  /** When this changes, what has failed gets another try. */
  readonly retryOn?: unknown;
  readonly onFailure?: () => void;
}

/** Keeps a dialog, or a strip above the screens, that fails to draw from taking the window with it. */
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
