import type { ComponentProps } from 'react';
import { toast } from 'sonner';
import { t } from '../../locales/i18n';
import { ErrorBoundary } from '../ui/ErrorBoundary';
import { explainFailure } from '../ui/explain-failure';

/** Reports a failed dialog or banner in a message, and shows nothing in its place. */
export const DialogBoundary = ({
  onFailure,
  ...content
}: Omit<ComponentProps<typeof ErrorBoundary>, 'fallback'>) => (
  <ErrorBoundary
    {...content}
    onFailure={(error) => {
      toast.error(t('common.screenFailed.title'), {
        id: 'dialog failed',
        description: t(explainFailure(error)),
      });
      onFailure?.(error);
    }}
  />
);
