/*
 * Shows the head of a server's page: the way back, the icon that opens the editor, the name with
 * its status, a line of details and the control buttons. Its layout turns on whether another
 * member hosts the shared world now. That answer marks the status badge and also decides between
 * this computer's join addresses and the member's face and name. The component sets no state
 * itself and follows the record and the hooks.
 */
import { ChevronLeft, Pencil } from 'lucide-react';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus, useVersionNow } from '../../../hooks/server-hooks';
import { formatServerTypeLabel } from '../../../lib/server-types';
import { useTranslation } from '../../../locales/useTranslation';
import { JoinAddresses } from '../../network/reachability/JoinAddresses';
import { MemberFace } from '../../online/shared-world/MemberFace';
import { useHostingMember, useSharedWorldRows } from '../../online/shared-world/useSharedWorld';
import { IconButton } from '../../ui/IconButton';
import { ServerIcon } from '../../ui/ServerIcon';
import { Tooltip } from '../../ui/Tooltip';
import { editServer } from '../edit/edited-server';
import { ServerControlButtons } from '../shared/ServerControlButtons';
import { ServerStatusBadge } from '../shared/ServerStatusBadge';
import { useServerMenu } from '../shared/useServerMenu';
import { modpackNameOf } from './modpack-name';

interface Props {
  /**
   * The name may be empty: the heading then shows a translated default name.
   */
  readonly server: ServerRecord;
  /**
   * Called by the back button, which does not navigate by itself. The dashboard passes a handler
   * that goes through the leave guard.
   */
  readonly onBack: () => void;
}

/** The server's name, status, addresses and main actions. */
export function ServerHeader({ server, onBack }: Props) {
  const { t } = useTranslation('dashboard');
  // Without live data the server counts as offline, so the badge has a status from the first
  // render.
  const status = useLiveStatus(server.id, (live) => live.status) ?? 'offline';
  useSharedWorldRows();
  // Undefined means that no other member hosts. The value is tested twice below, for the badge and
  // for the choice between member and addresses, so both parts agree.
  const hostingMember = useHostingMember(server);
  const menu = useServerMenu(server);
  // The parts of the line under the name, in display order. Empty parts are filtered out before
  // joining, so a server without a modpack name shows its type and version with one separator and
  // no stray dot. `useVersionNow` is a hook and has to be called in every render, so it must not
  // move behind a condition.
  const kind = [modpackNameOf(server), formatServerTypeLabel(server.serverType), useVersionNow(server)];
  return (
    <header className="flex items-center gap-3 rounded-xl border bg-surface p-2.5">
      <IconButton label={t('aria.backToServerList')} onClick={onBack}>
        <ChevronLeft />
      </IconButton>
      <Tooltip text={t('aria.editServerIcon')} side="bottom">
        <button
          type="button"
          aria-label={t('aria.editServerIcon')}
          onClick={() => editServer(server.id)}
          className="group relative shrink-0 rounded-lg max-[41rem]:hidden"
        >
          <ServerIcon server={server} className="size-11 rounded-lg" />
          <span className="absolute inset-0 grid place-items-center rounded-lg bg-background/60 opacity-0 transition-opacity group-hover:opacity-100 group-focus-visible:opacity-100">
            <Pencil aria-hidden className="size-4" />
          </span>
        </button>
      </Tooltip>
      {/* The address shrinks first: its button copies all of it, and the name tells servers apart. */}
      <div className="min-w-32 flex-auto">
        <div className="flex items-baseline gap-3">
          <h1 title={server.name} className="truncate text-xl font-semibold max-[56rem]:text-base">
            {server.name || t('serverHeader.defaultServerName')}
          </h1>
          <ServerStatusBadge status={status} isHosted={hostingMember !== undefined} />
        </div>
        <p className="truncate text-xs text-muted">{kind.filter(Boolean).join(' · ')}</p>
      </div>
      {/* While another member hosts the world, the addresses of this computer do not work. */}
      {hostingMember ? (
        <p className="flex min-w-0 items-center gap-2">
          <MemberFace userId={hostingMember.id} name={hostingMember.name} size="small" />
          <span className="truncate">{hostingMember.name}</span>
        </p>
      ) : (
        <JoinAddresses server={server} />
      )}
      <div className="flex gap-1">
        <ServerControlButtons server={server} menu={menu} mainVariant="main" />
      </div>
    </header>
  );
}
