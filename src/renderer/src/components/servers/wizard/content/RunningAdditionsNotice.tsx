import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Notice } from '../../../ui/Notice';
import { closeDownloadPages, useRunningAdditions } from './running-additions';

/** Tells the user which downloads Next is waiting for, with a button to skip the manual ones. */
export function RunningAdditionsNotice() {
  const { t } = useTranslation('setup');
  const { all, pages, isAwaited } = useRunningAdditions();
  if (!isAwaited || all.length === 0) return null;
  const names = (pages.length > 0 ? pages : all.map(({ project }) => project.name)).join(', ');
  const text = t(pages.length > 0 ? 'setup.modlike.waitingForPage' : 'setup.modlike.waitingFor', { names });
  return (
    <Notice
      title={text}
      // Sticky, because the list may be scrolled, and the toasts of the downloads cover the bottom of the
      // window.
      className="sticky top-3 z-10"
      action={
        pages.length > 0 && <Button onClick={closeDownloadPages}>{t('setup.modlike.goOnWithout')}</Button>
      }
    />
  );
}
