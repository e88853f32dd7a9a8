/*
 * Lists the shared servers that the user owns or has joined, and lets them link, manage, unlink or
 * leave one. The membership rows in the cache store become a map from server id to ownership; its
 * keys tell the loading hook which servers to read, and its values split the cached server rows
 * into two groups. The hooks themselves return only a loading state, which matters just while
 * there is no row to show. A button in a row stores the server and a question, and these two
 * values decide which dialog is open.
 */
import { CloudUpload } from 'lucide-react';
import { useMemo, useState } from 'react';
import { toast } from 'sonner';
import { SERVER_LIST_COLUMNS } from '#shared/rules/server-facts';
import type { CloudServerRow } from '#shared/types/backend-rows';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { isMember } from '../../../hooks/world-hosts';
import { kindText } from '../../../lib/cloud-servers';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { useLayer } from '../../ui/layer-context';
import { Notice } from '../../ui/Notice';
import { ServerIcon } from '../../ui/ServerIcon';
import { Skeleton } from '../../ui/Skeleton';
import { type Reading, useCloudServers, useMemberships } from '../shared/cloud-row-hooks';
import { retryBackend } from '../shared/retry-backend';
import { ConfirmDialog } from '../shared-world/ConfirmDialog';
import { leaveSharedServer, unlinkServer } from '../shared-world/linking';
import { UnlinkServerDialog } from '../shared-world/UnlinkServerDialog';
import { MultihostLinkServerFlow } from './MultihostLinkServerFlow';
import { ServerUserManagementDialog } from './ServerUserManagementDialog';

/**
 * What is being asked about the chosen server; undefined means that no dialog is open. Owners get
 * 'members' and 'unlink', other members get 'leave'.
 */
type Question = 'members' | 'unlink' | 'leave';

/** All shared servers of the user, on any computer. */
export function ServersTab() {
  const { t } = useTranslation('common');
  const user = useSupabaseCacheStore(({ snapshot }) => snapshot.user);
  const memberships = useSupabaseCacheStore(({ snapshot }) => snapshot.multihost_server_users);
  const servers = useSupabaseCacheStore(({ snapshot }) => snapshot.servers);
  const isOutOfReach = useSupabaseCacheStore(({ snapshot }) => snapshot.isOutOfReach === true);
  const localServers = useServerListStore((state) => state.servers);
  const accountDialog = useLayer();
  const [isLinking, setIsLinking] = useState(false);
  // Keeps its value when a question is closed, so the dialogs stay mounted and keep the server's
  // name. It is the row as it was at the click, not the latest one from the store.
  const [chosen, setChosen] = useState<CloudServerRow>();
  const [open, setOpen] = useState<Question>();

  /** Whether the user owns each of their shared servers, by server id. */
  const ownership = useMemo(
    () =>
      new Map(
        memberships.flatMap((row) =>
          row.user_id === user?.id && isMember(row) ? [[row.server_id, row.is_owner]] : [],
        ),
      ),
    [memberships, user?.id],
  );
  useSupabaseRealtime({ table: 'multihost_server_users', options: { postSubscribeFetch: true } });
  const membershipsReading = useMemberships(user?.id ?? '');
  const serversReading = useCloudServers([...ownership.keys()], SERVER_LIST_COLUMNS);
  // The ids of the servers come from the memberships, so the state of the servers says little
  // until those are read. With memberships 'failed' and servers 'read', the result is 'failed'.
  const reading = membershipsReading === 'read' ? serversReading : membershipsReading;

  // A server without an entry in `ownership` gives undefined, which equals neither true nor false,
  // so it lands in no group. This matters because the store also holds servers of friends. With a
  // owned, b joined and c unknown, the first group gets a, the second gets b, and c is dropped.
  // Groups without rows are removed together with their heading.
  const groups = [
    { title: t('account.servers.groupOwned'), isOwner: true },
    { title: t('account.servers.groupMember'), isOwner: false },
  ]
    .map((group) => ({ ...group, rows: servers.filter(({ id }) => ownership.get(id) === group.isOwner) }))
    .filter(({ rows }) => rows.length > 0);
  const nameOf = (server: CloudServerRow | undefined) =>
    server?.server_name || t('account.selectServer.defaultName');
  // Finds the entry in this computer's list that is linked to a cloud server, or undefined. The
  // entry has an `id` of its own, so the two ids must not be mixed up.
  const copyOf = (cloudServerId: string) =>
    localServers.find(({ supabaseLocalServerId }) => supabaseLocalServerId === cloudServerId);
  /** Takes missing data from the copy on this computer, if there is one. */
  const kindOf = (server: CloudServerRow) => {
    // Each field is filled by itself: a row with a type but no version keeps its type and takes
    // only the version from the copy.
    const copy = copyOf(server.id);
    return kindText({
      server_type: server.server_type ?? copy?.serverType ?? null,
      version: server.version ?? copy?.version ?? null,
    });
  };
  const close = () => setOpen(undefined);
  const ask = (question: Question, server: CloudServerRow) => {
    setChosen(server);
    setOpen(question);
  };

  // Passes the cloud id and, if the server is also on this computer, the id of the local entry.
  // The success message depends on the result.
  const unlink = async ({ id }: CloudServerRow) => {
    if (await unlinkServer(id, copyOf(id)?.id)) {
      toast.success(t('account.servers.unlinkedTitle'), { description: t('account.servers.unlinkedDesc') });
    }
  };
  // `NoServers` appears only when both groups are empty, so cached rows stay visible while the
  // backend is out of reach. In that state 'failed' overrides the reading, which offers a retry
  // instead of saying that there are no servers. The key on the management dialog gives it fresh
  // state when another server is chosen.
  return (
    <div className="flex flex-col gap-4">
      <header className="flex items-center justify-between gap-3">
        <h3 className="min-w-0 truncate font-semibold">{t('account.servers.title')}</h3>
        <Button variant="soft" onClick={() => setIsLinking(true)}>
          <CloudUpload aria-hidden />
          {t('account.servers.btnLinkServer')}
        </Button>
      </header>
      {groups.length === 0 && <NoServers reading={isOutOfReach ? 'failed' : reading} />}
      {groups.map(({ title, isOwner, rows }) => (
        <section key={title} aria-label={title} className="flex flex-col gap-2">
          <h4 className="text-xs text-muted">{title}</h4>
          <ul className="rounded-xl border">
            {rows.map((server) => (
              <li key={server.id} className="flex items-center gap-3 border-b p-2.5 last:border-b-0">
                <ServerIcon
                  server={copyOf(server.id) ?? { id: server.id, name: nameOf(server) }}
                  className="size-9 rounded-lg"
                />
                <div className="min-w-0 flex-1">
                  <div className="flex items-center gap-2">
                    <p title={nameOf(server)} className="truncate font-medium">
                      {nameOf(server)}
                    </p>
                    <Badge>{t(isOwner ? 'account.servers.badgeOwner' : 'account.servers.badgeMember')}</Badge>
                  </div>
                  <p className="truncate text-xs text-muted">
                    {kindOf(server) || t('account.selectServer.unknown')}
                  </p>
                </div>
                {isOwner && (
                  <Button onClick={() => ask('members', server)}>{t('account.servers.btnManage')}</Button>
                )}
                <Button variant="quietDanger" onClick={() => ask(isOwner ? 'unlink' : 'leave', server)}>
                  {t(isOwner ? 'account.servers.btnUnlink' : 'account.servers.btnLeave')}
                </Button>
              </li>
            ))}
          </ul>
        </section>
      ))}
      <MultihostLinkServerFlow
        selectOpen={isLinking}
        onSelectOpenChange={setIsLinking}
        // The dashboard opens behind this dialog.
        onLinked={() => accountDialog?.close()}
      />
      {chosen && (
        <>
          <ServerUserManagementDialog
            key={chosen.id}
            open={open === 'members'}
            onOpenChange={close}
            serverId={chosen.id}
            serverName={nameOf(chosen)}
          />
          <UnlinkServerDialog
            open={open === 'unlink'}
            serverName={nameOf(chosen)}
            onCancel={close}
            onUnlink={() => void unlink(chosen)}
          />
          <ConfirmDialog
            open={open === 'leave'}
            onOpenChange={close}
            title={`${t('account.servers.btnLeave')}: ${nameOf(chosen)}`}
            description={t('account.servers.confirmLeave')}
            confirmLabel={t('account.servers.btnLeave')}
            onConfirm={() => void leaveSharedServer(chosen.id, user?.id ?? '')}
          />
        </>
      )}
    </div>
  );
}

/**
 * The text about having no servers may appear only once the rows are read. Before that, or after a
 * failure, it could be untrue.
 */
function NoServers({ reading }: { readonly reading: Reading }) {
  const { t } = useTranslation('common');
  if (reading === 'reading') return <Skeleton className="h-18 rounded-xl" />;
  if (reading === 'failed') {
    return (
      <Notice
        title={t('common.offline.silentTitle')}
        action={<Button onClick={retryBackend}>{t('errorPanel.tryAgain')}</Button>}
      />
    );
  }
  return (
    <div className="rounded-xl border px-5 py-8 text-center">
      <p className="font-medium">{t('account.servers.emptyTitle')}</p>
      <p className="text-muted">{t('account.servers.emptyDescription')}</p>
    </div>
  );
}
