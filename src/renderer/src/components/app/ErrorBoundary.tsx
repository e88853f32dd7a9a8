import { Component, type ReactNode } from 'react';

interface Props {
  readonly children: ReactNode;
  /** Replaces the failed content. */
  readonly fallback?: (retry: () => void) => ReactNode;
  /** A change of this value renders the failed content again. */
  readonly retryOn?: unknown;
  readonly onFailure?: () => void;
}

/** Contains rendering errors of its content, so that the rest of the window keeps working. */
export class ErrorBoundary extends Component<Props, { readonly failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch() {
    this.props.onFailure?.();
  }

  override componentDidUpdate({ retryOn }: Props) {
    if (this.state.failed && retryOn !== this.props.retryOn) this.setState({ failed: false });
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return this.props.fallback?.(() => this.setState({ failed: false }));
  }
}
