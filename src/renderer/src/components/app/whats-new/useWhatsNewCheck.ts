import { useEffect } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { openDialog } from '../../../lib/dialog-events';
import { host } from '../../../lib/host';
import {
  useUserPreferencesGlobalStore,
  useUserPreferencesSelector,
} from '../../../stores/useUserPreferencesGlobalStore';
import { shouldShowReleaseModal } from './is-due';
import { releaseManifest } from './release-manifest';

/** Lets the screen appear first. */
const SETTLE_MS = 250;

/**
 * Shows the notes of a new version once, after the first-launch dialog and when the preferences are loaded.
 */
export function useWhatsNewCheck(): void {
  const isReady = useUserPreferencesSelector(
    ({ updateChannel, initialSetupCompleted }) =>
      updateChannel !== undefined && initialSetupCompleted !== false,
  );
  useEffect(() => {
    if (!isReady) return;
    const { version } = releaseManifest.metadata;
    const { lastSeenVersion } = useUserPreferencesGlobalStore.getState();
    if (lastSeenVersion === version) return;
    const timer = setTimeout(() => {
      if (shouldShowReleaseModal(releaseManifest, lastSeenVersion)) openDialog('whats-new');
      // Also stored after a downgrade, so that the next update shows its notes again.
      host()
        .ipc.invoke(IPC_CHANNELS.SAVE_LAST_SEEN_VERSION, version)
        .catch(() => {}); // the notes are then shown once more
    }, SETTLE_MS);
    return () => clearTimeout(timer);
  }, [isReady]);
}
