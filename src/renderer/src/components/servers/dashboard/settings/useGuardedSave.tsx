/*
 * Puts a question in front of the session's save when the chosen version is older than the one the
 * world was last known to use. The caller renders `question` and calls `save`, whose promise stays
 * pending until the user answers. Without an older version, the save goes straight to the session.
 */
import { type ReactNode, useState } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import { useVersionNow } from '../../../../hooks/server-hooks';
import { useStableCallback } from '../../../../hooks/useStableCallback';
import { afterClick } from '../../../../lib/after-click';
import { useKnownVersions } from '../../wizard/version/useVersionLists';
import { OlderVersionQuestion } from './OlderVersionQuestion';
import { isOlderVersion } from './older-version';
import type { SettingsSession } from './settings-session';

interface Question {
  readonly from: string;
  readonly to: string;
  readonly answer: (isWanted: boolean) => void;
}

/** Saves the settings, but first asks before a world is opened with an older version than before. */
export function useGuardedSave(
  server: ServerRecord,
  session: SettingsSession,
): { readonly save: () => Promise<boolean>; readonly question: ReactNode } {
  const versionNow = useVersionNow(server);
  // Other members may have played a shared world since this computer did.
  const from = (server.supabaseUserId ? undefined : server.playedVersion) ?? versionNow ?? '';
  const { entries } = useKnownVersions(server.serverType ?? 'vanilla', undefined).games;
  const [asked, setAsked] = useState<Question>();
  const [isOpen, setIsOpen] = useState(false);

  const save = useStableCallback(async () => {
    // Read from the store at the time of the save. If the version is not among the changes, there
    // is nothing to ask.
    const to = session.store.getState().changes.record.program?.version;
    if (to && isOlderVersion(to, from, entries)) {
      await afterClick();
      const isWanted = await new Promise<boolean>((answer) => {
        setAsked({ from, to, answer });
        setIsOpen(true);
      });
      // Declining does not touch the session, so all changes remain unsaved and can still be
      // edited.
      if (!isWanted) return false;
    }
    return session.save();
  });
  // The last question is kept after its answer, so the dialog stays rendered with its versions and
  // only `open` turns false.
  const question = asked && (
    <OlderVersionQuestion
      {...asked}
      server={server}
      open={isOpen}
      onAnswer={(isWanted) => {
        setIsOpen(false);
        asked.answer(isWanted);
      }}
    />
  );
  return { save, question };
}
