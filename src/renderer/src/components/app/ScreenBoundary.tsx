/*
 * Keeps a screen that fails to render from taking the window down. Retrying clears the boundary's
 * failed state and renders the children again; if they fail again, the message returns.
 */
import type { ReactNode } from 'react';
import { useTranslation } from '../../locales/useTranslation';
import { FailedState } from '../ui/FailedState';
import { ErrorBoundary } from './ErrorBoundary';

/** Shows a message and a retry button instead of a screen that fails. */
export const ScreenBoundary = ({ children }: { readonly children: ReactNode }) => (
  <ErrorBoundary fallback={(retry) => <ScreenFailed onRetry={retry} />}>{children}</ErrorBoundary>
);

/**
 * A component of its own, so its translation hook runs only while a failure is shown.
 */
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
