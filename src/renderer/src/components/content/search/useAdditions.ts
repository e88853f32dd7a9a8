/*
 * Runs additions through the owner's `add` and reports each outcome as a toast or an announcement.
 * The picks in progress are kept in `busy`, from which the cards learn whether their project is
 * being added. Failures are shown here and do not reach the caller.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { announce } from '../../../lib/announce';
import { failureText, toastFailure } from '../../../lib/failure-text';
import { useTranslation } from '../../../locales/useTranslation';
import type { ContentOwner, ContentPick } from './content-owner';
import { gameVersionFor } from './dependencies';

const keyOf = ({ source, id }: ContentPick['project']) => `${source} ${id}`;

/** Adds content and shows the result. Several additions can run at the same time. */
export function useAdditions({ add, side }: ContentOwner, askForBrowser: (name: string) => Promise<boolean>) {
  const { t } = useTranslation(['dashboard', 'setup']);
  // In starting order, so `busy[0]` is the addition that has been running longest.
  const [busy, setBusy] = useState<readonly ContentPick[]>([]);

  const start = async (pick: ContentPick) => {
    const modName = pick.project.name;
    // Updater functions are needed here and at the end, because additions overlap and each one
    // holds the `busy` list of an older render.
    setBusy((picks) => [...picks, pick]);
    try {
      const addition = await add(pick, askForBrowser);
      // Undefined means that the user cancelled, which is not a failure.
      if (!addition) {
        toast.info(t('dashboard.mods.modSearchDialog.downloadCancelledToast'));
        return;
      }
      const { missing = [], problem, method } = addition;
      const title = t(
        method === 'browser'
          ? 'dashboard.mods.modSearchDialog.modInstalledViaBrowserToast'
          : side === 'client'
            ? 'dashboard.mods.modSearchDialog.addedClientModToast'
            : 'dashboard.mods.modSearchDialog.modAddedToast',
        { modName },
      );
      // Only one message appears: missing dependencies come before an unknown problem, and both
      // before plain success.
      if (missing.length > 0) {
        const needs = missing.map(({ name }) => name).join(', ');
        toast.warning(title, {
          description: t('setup.modDetails.missingNeeds', { needs }),
          duration: 12_000,
        });
      } else if (problem !== undefined) {
        const description = t('setup.modDetails.unknownNeeds', { why: failureText(problem) });
        toast.warning(title, { description, duration: 12_000 });
      } else if (method) toast.success(title);
      else announce(title); // without a download, the check mark on the card is enough to see
    } catch (problem) {
      toastFailure(t('dashboard.mods.modSearchDialog.failedToAddToast'), problem);
    } finally {
      // Compares the pick object and not its project, so a second addition of the same project
      // remains busy.
      setBusy((picks) => picks.filter((other) => other !== pick));
    }
  };
  return {
    start: (pick: ContentPick) => void start(pick),
    isBusy: (project: ContentPick['project']) => busy.some((pick) => keyOf(pick.project) === keyOf(project)),
    /** The game version of the first running addition. */
    gameVersion: busy[0] && gameVersionFor(busy[0].file.gameVersions, busy[0].gameVersion),
  };
}
