/*
 * Serves one list of pinned server ids from two places: the cached user when an account is
 * present, otherwise guest pins held in state and kept current by a subscription. `toggle` writes
 * to the same place the list was read from and reports the outcome in a toast. It does not edit
 * `pinned` itself; the new list arrives through the cache or the subscription.
 */
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import type { CloudServerRow } from '#shared/types/backend-rows';
import { toastFailure } from '../../../lib/failure-text';
import { getGuestPinned, onGuestPinnedChange, toggleGuestPinned } from '../../../lib/guest-pins';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { selectAccount, selectUser, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';

/**
 * One shared array, so `pinned` keeps its identity across renders while the user has no list.
 */
const NONE: readonly string[] = [];

/** The pinned servers of other users. They are stored in the account or, without one, in the window. */
export function useQuickplayPins() {
  const { t } = useTranslation('dashboard');
  const isSignedIn = Boolean(useSupabaseCacheStore(selectAccount));
  const user = useSupabaseCacheStore(selectUser);
  const [guestPins, setGuestPins] = useState(getGuestPinned);
  useEffect(() => onGuestPinnedChange(setGuestPins), []);
  const [changing, setChanging] = useState<string>();
  const pinned = isSignedIn ? (user?.pinned_servers ?? NONE) : guestPins;

  const toggle = async ({ id, server_name: serverName }: CloudServerRow) => {
    // Decided from the rendered list before the write, since the choice of toast below still needs
    // the old direction.
    const shouldPin = !pinned.includes(id);
    setChanging(id);
    try {
      if (isSignedIn) {
        const answer = await host().externalServers.pin({ serverId: id, pinned: shouldPin });
        // Sends an unsuccessful answer down the same path as a rejected call.
        if (!answer.success) throw answer;
      } else toggleGuestPinned(id);
      if (shouldPin) {
        toast.success(t('externalServerDetail.serverPinned'), {
          description: t('externalServerDetail.addedToQuickplay', { serverName }),
        });
      } else {
        toast.success(t('externalServerDetail.serverUnpinned'), {
          description: t('externalServerDetail.removedFromQuickplay', { serverName }),
        });
      }
    } catch (problem) {
      toastFailure(t('externalServerDetail.failedToUpdatePin'), problem);
    } finally {
      setChanging(undefined);
    }
  };
  return { pinned, /** The id of the server whose pin is changing. */ changing, toggle };
}
