import { ChevronLeft, Copy } from 'lucide-react';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { formatServerTypeLabel } from '../../../lib/server-types';
import { useTranslation } from '../../../locales/useTranslation';
import { IconButton } from '../../ui/IconButton';
import { NoNetwork } from '../list/NoNetwork';
import { ServerControlButtons } from '../shared/ServerControlButtons';
import { ServerIcon } from '../shared/ServerIcon';
import { ServerStatusBadge } from '../shared/ServerStatusBadge';
import { copyLanAddress, useLanAddress } from '../shared/useLanAddress';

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

/** Which server this is, how it is, and how to reach it. */
export function ServerHeader({ server, onBack }: Props) {
  const { t } = useTranslation('dashboard');
  const status = useLiveStatus(server.id, (live) => live.status) ?? 'offline';
  const kind = [modpackNameOf(server), formatServerTypeLabel(server.serverType), server.version];
  return (
    <header className="flex items-center gap-3 rounded-xl border bg-surface p-2.5">
      <IconButton label={t('aria.backToServerList')} onClick={onBack}>
        <ChevronLeft />
      </IconButton>
      <ServerIcon server={server} className="size-11 rounded-lg" />
      <div className="min-w-0 flex-1">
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
        <ServerControlButtons serverId={server.id} />
      </div>
    </header>
  );
}

function JoinAddress({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('dashboard');
  const address = useLanAddress(server);
  if (!address) return null;
  if (address.isOnlyHere) return <NoNetwork address={address.text} className="px-2.5 text-xs text-muted" />;
  return (
    <button
      type="button"
      title={t('serverHeader.clickToCopyAddress', { type: 'LAN' })}
      onClick={() => void copyLanAddress(address.text)}
      className="flex h-8 min-w-0 items-center gap-2 rounded-lg border bg-card px-2.5 text-xs text-muted transition-colors hover:bg-raised"
    >
      LAN
      <span className="truncate font-mono text-text">{address.text}</span>
      <Copy className="size-3.5 shrink-0" aria-hidden />
    </button>
  );
}
