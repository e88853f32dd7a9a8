/*
 * Shows a translated failure message in place of children that fail. The boundary passes the error
 * and its retry function to the fallback, which picks the description from the error.
 */
import type { ReactNode } from 'react';
import { CodeMissingError } from '../../lib/load-later';
import { useTranslation } from '../../locales/useTranslation';
import { ErrorBoundary } from './ErrorBoundary';
import { explainFailure } from './explain-failure';
import { FailedState } from './FailedState';

/** Shows a message and a retry button instead of a screen that fails. */
export const ScreenBoundary = ({ children }: { readonly children: ReactNode }) => (
  <ErrorBoundary fallback={(error, retry) => <ScreenFailed error={error} onRetry={retry} />}>
    {children}
  </ErrorBoundary>
);

interface Props {
  readonly error: unknown;
  readonly onRetry: () => void;
}

/**
 * A CodeMissingError gets undefined as its handler, so FailedState receives a retry function only
 * for other errors.
 */
function ScreenFailed({ error, onRetry }: Props) {
  const { t } = useTranslation('common');
  return (
    <FailedState
      className="h-full"
      title={t('common.screenFailed.title')}
      description={t(explainFailure(error))}
      onRetry={error instanceof CodeMissingError ? undefined : onRetry}
    />
  );
}
