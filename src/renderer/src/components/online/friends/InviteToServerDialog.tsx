/*
 * Lists the servers from the store and invites one given user to the server whose button is
 * clicked. It is the counterpart of the invite dialog, where the server is fixed and the user is
 * chosen. Here the name and id of the user are both known, so no search is needed.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import { formatServerTypeLabel } from '../../../lib/server-types';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListStore } from '../../../stores/useServerListStore';
import { Dialog } from '../../ui/Dialog';
import { IconButton } from '../../ui/IconButton';
import { useInvite } from '../shared/useInvite';

/**
 * The id goes along with the name in the invitation, and the name is also the dialog's
 * description.
 */
interface Props {
  readonly userId: string;
  readonly username: string;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** The user's own servers, each with a button that invites the friend. */
export function InviteToServerDialog({ userId, username, open, onOpenChange }: Props) {
  const { t } = useTranslation('dashboard');
  const servers = useServerListStore((state) => state.servers);
  const invite = useInvite();
  // Holds the id of a server and not its name, so that two servers with the same name don't both
  // show a spinner.
  const [inviting, setInviting] = useState<string>();
  // The spinner runs until the invitation has settled. The dialog stays open afterwards, so that
  // the friend can be invited to another server.
  const add = async (server: ServerRecord) => {
    setInviting(server.id);
    await invite(server, { username, userId });
    setInviting(undefined);
  };
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="small"
      title={t('friendDetail.inviteToServerTitle')}
      description={username}
    >
      <ul className="flex flex-col gap-1">
        {servers.map((server) => (
          <li key={server.id} className="flex h-12 items-center gap-3">
            <span className="min-w-0 flex-1">
              <span className="block truncate font-medium" title={server.name}>
                {server.name}
              </span>
              <span className="block truncate text-xs text-muted">
                {formatServerTypeLabel(server.serverType)} · {server.version || t('friendDetail.unknown')}
              </span>
            </span>
            <IconButton
              label={`${t('friendDetail.inviteToServer')}: ${server.name}`}
              variant="soft"
              loading={inviting === server.id}
              onClick={() => void add(server)}
            >
              <Plus aria-hidden />
            </IconButton>
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
