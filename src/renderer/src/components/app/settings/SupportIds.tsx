/*
 * Collects ids from four sources and lists those that are known, each as a line to copy. The
 * analytics ids and the linked accounts come from the host after the first render, so both hooks
 * start empty and their lines appear once the answers arrive. The signed-in user and the local
 * accounts come from stores. A failed request just leaves its lines out, and without a single id
 * nothing is rendered.
 */
import { useEffect, useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { selectUser, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { useMinecraftAccountsStore } from '../../game/minecraft-accounts';
import { CopyLine } from '../../ui/CopyLine';
import { distinctMinecraftIds } from './minecraft-ids';

interface AnalyticsIds {
  readonly installId?: string;
  readonly distinctId?: string;
}

/**
 * An empty id and the word 'unknown' both become undefined, so that the filter in `SupportIds`
 * drops their lines.
 */
const realId = (id: string): string | undefined => (id && id !== 'unknown' ? id : undefined);

/** The ids under which support finds the reports of this installation. */
function useAnalyticsIds(): AnalyticsIds {
  const [ids, setIds] = useState<AnalyticsIds>({});
  useEffect(() => {
    host()
      .analytics.getIds()
      .then(
        ({ installId, distinctId }) =>
          setIds({ installId: realId(installId), distinctId: realId(distinctId) }),
        () => {}, // without an answer no ids are shown
      );
  }, []);
  return ids;
}

/** The Minecraft accounts linked to the user's account, signed in here or not. */
function useLinkedAccounts(userId: string | undefined) {
  const [linked, setLinked] = useState<readonly { readonly uuid: string; readonly name: string | null }[]>(
    [],
  );
  useEffect(() => {
    // Clears the previous user's accounts at once, so they are not shown while the next request
    // runs or after signing out.
    setLinked([]);
    if (!userId) return;
    let isCurrent = true;
    host()
      .ipc.invoke(IPC_CHANNELS.MC_LINKED_ACCOUNTS_LIST)
      .then(
        (answer) => {
          // An answer that arrives after the user has changed or the component is gone belongs to
          // the old `userId` and is dropped.
          if (!isCurrent || !answer.success) return;
          setLinked(answer.accounts.map(({ uuid, mc_username }) => ({ uuid, name: mc_username })));
        },
        () => {},
      );
    return () => {
      isCurrent = false;
    };
  }, [userId]);
  return linked;
}

/** The ids that support asks for. A click copies one. */
export function SupportIds() {
  const { t } = useTranslation('settings');
  const { installId, distinctId } = useAnalyticsIds();
  const user = useSupabaseCacheStore(selectUser);
  const linked = useLinkedAccounts(user?.id);
  const accounts = useMinecraftAccountsStore(({ snapshot }) => snapshot.accounts);
  // The order matters, as the first spelling of an id and the first known name win. A local
  // `AB-12` and a linked `ab12` give one line with `AB-12`, and the linked name is used only if
  // the local one is missing. The profile's own id comes last and brings no name.
  const minecraftIds = distinctMinecraftIds([...accounts, ...linked, { uuid: user?.mojang_uuid }]);
  const ids: readonly (readonly [label: string, id: string | undefined])[] = [
    [t('about.installIdLabel'), installId],
    [t('about.analyticsIdLabel'), distinctId],
    [
      user?.username
        ? t('about.accountIdWithUsername', { username: user.username })
        : t('about.accountIdLabel'),
      user?.id,
    ],
    ...minecraftIds.map(
      ({ uuid, name }) =>
        [name ? t('about.minecraftIdWithName', { name }) : t('about.minecraftIdLabel'), uuid] as const,
    ),
  ];
  const shown = ids.filter((entry): entry is readonly [string, string] => Boolean(entry[1]));
  if (shown.length === 0) return null;
  return (
    <div className="border-t px-2.5 py-2">
      {shown.map(([label, id]) => (
        <CopyLine key={id + label} label={label} value={id} />
      ))}
    </div>
  );
}
