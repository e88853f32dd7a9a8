/*
 * Shows the local servers in a dialog, links the chosen one to the signed-in account and then
 * leads to its multi-host dashboard tab. The list comes from the server store and the account from
 * the cache store, while this component keeps just the chosen id and the busy state. A server that
 * already has a `supabaseUserId` cannot be chosen and carries a badge instead. Linking may outlast
 * the dialog, so the steps after it depend on whether the dialog is still open.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import type { ServerRecord } from '#shared/types/server-record';
import { useBusy } from '../../../hooks/useBusy';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { cx } from '../../../lib/cx';
import { formatServerTypeLabel } from '../../../lib/server-types';
import { useTranslation } from '../../../locales/useTranslation';
import { openServerDashboard } from '../../../stores/server-dashboard';
import { useServerListStore } from '../../../stores/useServerListStore';
import { selectAccount, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { ServerIcon } from '../../ui/ServerIcon';
import { linkServerToCloud } from '../shared-world/linking';

interface Props {
  readonly selectOpen: boolean;
  readonly onSelectOpenChange: (open: boolean) => void;
  /** Called before the dashboard opens, to close the dialog above it. */
  readonly onLinked?: () => void;
}

/** Lets the user choose a server of this computer to share, and opens its dashboard. */
export function MultihostLinkServerFlow({ selectOpen, onSelectOpenChange, onLinked }: Props) {
  const { t } = useTranslation(['common', 'dashboard']);
  const navigate = useNavigate();
  const servers = useServerListStore((state) => state.servers);
  // Undefined without an account. The continue button is then disabled, and a server that is
  // linked to somebody shows as locked rather than linked.
  const userId = useSupabaseCacheStore((state) => selectAccount(state)?.id);
  const [selectedId, setSelectedId] = useState<string>();
  const { isBusy: isLinking, during } = useBusy();
  // Looked up on each render instead of storing the record, so the choice follows the store. If
  // the chosen server is removed or gets a `supabaseUserId`, this becomes undefined and the
  // continue button is disabled.
  const selected = servers.find(({ id, supabaseUserId }) => id === selectedId && !supabaseUserId);
  const nameOf = ({ name }: ServerRecord) => name || t('account.selectServer.defaultName');

  // `link` waits for a request, and a plain `selectOpen` in it would still have the value from the
  // render in which the user clicked. The stable callback reads the current one.
  const isStillOpen = useStableCallback(() => selectOpen);
  const link = async (server: ServerRecord) => {
    const isLinked = await during(() => linkServerToCloud(server.id));
    // After a failure the dialog stays open with the same server selected, so the user can try
    // again.
    if (!isLinked) return;
    // Comes before the check below, because the user should learn of the success even after
    // closing the dialog during the request.
    toast.success(t('account.multihost.link.successTitle'), {
      description: t('account.multihost.link.successDesc', { serverName: nameOf(server) }),
    });
    if (!isStillOpen()) return; // the user is doing something else by now
    onSelectOpenChange(false);
    onLinked?.();
    // Last in order: this dialog and the one that `onLinked` closes would otherwise still be open
    // above the dashboard.
    openServerDashboard({ serverId: server.id, tab: 'multi-host', navigate });
  };
  return (
    <Dialog
      open={selectOpen}
      onOpenChange={onSelectOpenChange}
      title={t('account.selectServer.title')}
      description={t('account.selectServer.description')}
      footer={
        <>
          <Button variant="quiet" disabled={isLinking} onClick={() => onSelectOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button
            variant="main"
            disabled={!selected || !userId}
            loading={isLinking}
            onClick={() => selected && void link(selected)}
          >
            {t(isLinking ? 'account.multihost.linkTier.linking' : 'account.selectServer.continue')}
          </Button>
        </>
      }
    >
      {/* The promotion on the home screen opens this dialog, so it explains what sharing means. */}
      <p className="mb-3">{t('multiHost.dashboardSubtitle')}</p>
      {servers.length === 0 && <p className="text-muted">{t('account.selectServer.empty')}</p>}
      <ul className="flex flex-col gap-1">
        {servers.map((server) => {
          const { id, serverType, version, supabaseUserId } = server;
          // Either part can be missing by itself. A server with a known type but no version reads
          // as the type's label, the dot and then the text for "unknown".
          const kind = [
            formatServerTypeLabel(serverType) || t('account.selectServer.unknown'),
            version || t('account.selectServer.unknown'),
          ].join(' · ');
          return (
            <li key={id}>
              <button
                type="button"
                aria-pressed={server === selected}
                disabled={Boolean(supabaseUserId) || isLinking}
                onClick={() => setSelectedId(id)}
                className={cx(
                  'flex w-full items-center gap-3 rounded-lg border p-2 text-left transition-colors disabled:opacity-55',
                  server === selected
                    ? 'border-accent bg-accent-soft'
                    : 'border-transparent enabled:hover:bg-raised',
                )}
              >
                <ServerIcon server={server} className="size-9 rounded-lg" />
                <span className="min-w-0 flex-1">
                  <span title={nameOf(server)} className="block truncate font-medium">
                    {nameOf(server)}
                  </span>
                  <span className="block truncate text-xs text-muted">{kind}</span>
                </span>
                {supabaseUserId && (
                  <Badge>
                    {t(
                      supabaseUserId === userId
                        ? 'account.selectServer.linked'
                        : 'account.selectServer.locked',
                    )}
                  </Badge>
                )}
              </button>
            </li>
          );
        })}
      </ul>
    </Dialog>
  );
}
