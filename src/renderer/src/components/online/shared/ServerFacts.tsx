/*
 * Condenses one cached server row into a line of small facts, formatted by the shared helpers for
 * cloud servers. Only the online status depends on the connection: it is left out while the
 * backend is out of reach, whereas version and players still show what the row last said.
 */
import { Users } from 'lucide-react';
import type { CloudServerRow } from '#shared/types/backend-rows';
import { isOnline, kindText, playersText } from '../../../lib/cloud-servers';
import { useTranslation } from '../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { StatusDot } from '../../ui/StatusDot';

/** The status, version and players of another user's server, in one line. */
export function ServerFacts({ server }: { readonly server: CloudServerRow }) {
  const { t } = useTranslation('dashboard');
  // Without the backend, the status is unknown.
  const isOutOfReach = useSupabaseCacheStore(({ snapshot }) => snapshot.isOutOfReach === true);
  // Can be empty; the element is then omitted, so that the flex gap does not appear twice.
  const kind = kindText(server);
  return (
    <span className="flex min-w-0 items-center gap-3 text-xs text-muted">
      {!isOutOfReach && (
        <StatusDot state={isOnline(server) ? 'online' : 'offline'}>
          {t(isOnline(server) ? 'friendsSidebar.online' : 'friendsSidebar.offline')}
        </StatusDot>
      )}
      {kind && <span className="truncate">{kind}</span>}
      <span className="flex shrink-0 items-center gap-1">
        <Users className="size-3.5" aria-hidden />
        {playersText(server)}
      </span>
    </span>
  );
}
