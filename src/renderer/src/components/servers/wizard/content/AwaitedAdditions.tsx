/*
 * Shows one line with the names of what is still being added, as long as somebody waits for it and
 * the list is not empty. It reads the shared store and changes nothing itself, except that its
 * button cancels the open download pages.
 */
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { closeDownloadPages, useAdditionsUnderWay } from './additions-under-way';

/** Says what Next waits for. Nobody has to wait for a file that is fetched by hand. */
export function AwaitedAdditions() {
  const { t } = useTranslation('setup');
  const { all, pages, isAwaited } = useAdditionsUnderWay();
  if (!isAwaited || all.length === 0) return null;
  // Open pages take precedence: with one open, only the names of their files are listed and the
  // button appears. Otherwise the names of all projects are shown.
  const names = (pages.length > 0 ? pages : all.map(({ project }) => project.name)).join(', ');
  const text = t(pages.length > 0 ? 'setup.modlike.waitingForPage' : 'setup.modlike.waitingFor', { names });
  return (
    <div role="status" className="flex min-w-0 items-center justify-end gap-3">
      <span title={text} className="truncate text-muted">
        {text}
      </span>
      {pages.length > 0 && <Button onClick={closeDownloadPages}>{t('setup.modlike.goOnWithout')}</Button>}
    </div>
  );
}
