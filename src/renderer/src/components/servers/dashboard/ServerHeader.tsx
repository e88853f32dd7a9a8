import { ChevronLeft } from 'lucide-react';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { formatServerTypeLabel } from '../../../lib/server-types';
import { useTranslation } from '../../../locales/useTranslation';
import { CopyableAddress } from '../../ui/CopyableAddress';
import { IconButton } from '../../ui/IconButton';
import { NoNetwork } from '../shared/NoNetwork';
import { ServerControlButtons } from '../shared/ServerControlButtons';
import { ServerIcon } from '../shared/ServerIcon';
import { ServerStatusBadge } from '../shared/ServerStatusBadge';
import { useLanAddress } from '../shared/useLanAddress';
import { useServerMenu } from '../shared/useServerMenu';

/** The modpack that a server plays, by the first name that is known of it. */
function modpackNameOf({
  required_mods: mods = [],
  isModpack,
  serverType,
}: ServerRecord): string | undefined {
  const named = mods.find(({ type, name }) => type.toLowerCase() === 'modpack' && name.trim());
  return named?.name.trim() ?? (isModpack ? formatServerTypeLabel(serverType) : undefined);
}

interface Props {
  readonly server: ServerRecord;
  readonly onBack: () => void;
}

/** Which server this is, how it is, how to reach it, and what can be done now. */
export function ServerHeader({ server, onBack }: Props) {
  const { t } = useTranslation('dashboard');
  const status = useLiveStatus(server.id, (live) => live.status) ?? 'offline';
  const menu = useServerMenu(server);
  const kind = [modpackNameOf(server), formatServerTypeLabel(server.serverType), server.version];
  return (
    <header className="flex items-center gap-3 rounded-xl border bg-surface p-2.5">
      <IconButton label={t('aria.backToServerList')} onClick={onBack}>
        <ChevronLeft />
      </IconButton>
      <ServerIcon server={server} className="size-11 rounded-lg" />
      {/* The address gives way first: it is copied and not read. */}
      <div className="min-w-40 flex-1">
        <div className="flex items-baseline gap-3">
          <h1 title={server.name} className="truncate text-xl font-semibold">
            {server.name || t('serverHeader.defaultServerName')}
          </h1>
          <ServerStatusBadge status={status} />
        </div>
        <p className="truncate text-xs text-muted">{kind.filter(Boolean).join(' · ')}</p>
      </div>
      <JoinAddress server={server} />
      <div className="flex gap-1">
        <ServerControlButtons serverId={server.id} menu={menu} startVariant="main" />
      </div>
    </header>
  );
}

function JoinAddress({ server }: { readonly server: ServerRecord }) {
  const address = useLanAddress(server);
  if (!address) return null;
  if (address.isOnlyHere) return <NoNetwork address={address.text} className="px-2.5 text-xs text-muted" />;
  return (
    <CopyableAddress
      label="LAN"
      address={address.text}
      className="h-8 rounded-lg border border-line-strong bg-card pr-1 pl-2.5"
    />
  );
}
