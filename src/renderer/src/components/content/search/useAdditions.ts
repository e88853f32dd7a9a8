import { useState } from 'react';
import { toast } from 'sonner';
import { failureText, toastFailure } from '../../../lib/failure-text';
import { useTranslation } from '../../../locales/useTranslation';
import type { ContentOwner, ContentPick } from './content-owner';

const keyOf = ({ source, id }: ContentPick['project']) => `${source} ${id}`;

/** What is being added at the moment, and what became of it. Several can be on their way at once. */
export function useAdditions({ add }: ContentOwner, askForBrowser: (name: string) => Promise<boolean>) {
  const { t } = useTranslation(['dashboard', 'setup']);
  const [busy, setBusy] = useState<readonly string[]>([]);

  const start = async (pick: ContentPick) => {
    const key = keyOf(pick.project);
    const modName = pick.project.name;
    setBusy((keys) => [...keys, key]);
    try {
      const addition = await add(pick, askForBrowser);
      if (!addition) {
        toast.info(t('dashboard.mods.modSearchDialog.downloadCancelledToast'));
        return;
      }
      const { missing = [], problem, method } = addition;
      const title = t(
        method === 'browser'
          ? 'dashboard.mods.modSearchDialog.modInstalledViaBrowserToast'
          : 'dashboard.mods.modSearchDialog.modAddedToast',
        { modName },
      );
      if (missing.length > 0) {
        const needs = missing.map(({ name }) => name).join(', ');
        toast.warning(title, {
          description: t('setup.modDetails.missingNeeds', { needs }),
          duration: 12_000,
        });
      } else if (problem !== undefined) {
        const description = t('setup.modDetails.unknownNeeds', { why: failureText(problem) });
        toast.warning(title, { description, duration: 12_000 });
      } else if (method) toast.success(title); // it took a while; otherwise the tick on its card is enough
    } catch (problem) {
      toastFailure(t('dashboard.mods.modSearchDialog.failedToAddToast'), problem);
    } finally {
      setBusy((keys) => keys.toSpliced(keys.indexOf(key), 1));
    }
  };
  return {
    start: (pick: ContentPick) => void start(pick),
    isBusy: (project: ContentPick['project']) => busy.includes(keyOf(project)),
  };
}
