import { Component, type ReactNode } from 'react';

interface Props {
  readonly children: ReactNode;
  /** Replaces the failed content. */
  readonly fallback?: (error: unknown, retry: () => void) => ReactNode;
  /** A change of this value renders the failed content again. */
  readonly retryOn?: unknown;
  readonly onFailure?: (error: unknown) => void;
}

/** Contains rendering errors of its content, so that the rest of the window keeps working. */
export class ErrorBoundary extends Component<Props, { readonly failed: boolean; readonly error?: unknown }> {
  override state = { failed: false, error: undefined };

  static getDerivedStateFromError(error: unknown) {
    return { failed: true, error };
  }

  override componentDidCatch(error: unknown) {
    this.props.onFailure?.(error);
  }

  override componentDidUpdate({ retryOn }: Props) {
    if (this.state.failed && retryOn !== this.props.retryOn) this.setState({ failed: false });
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return this.props.fallback?.(this.state.error, () => this.setState({ failed: false }));
  }
}
