/*
 * Shows the running servers as a table made of buttons, where a click on a row copies a one-line
 * summary of that server. The table cells and the copied line are built separately from the same
 * record, but share the player text. The badge takes its two numbers from the report instead of
 * counting rows. With no running server, a note replaces both the header and the rows.
 */
import { Server } from 'lucide-react';
import type { DiagnosedServer, SystemDiagnosticsReport } from '#shared/types/contract/app/diagnostics';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { useCopy } from '../../ui/useCopy';
import { Section } from './Section';

/**
 * The number is the reported count, not the length of the name list, so the two may differ, as in
 * "3 (Ann, Bo)". Without names only the number is shown.
 */
const players = ({ playerCount, onlinePlayers }: DiagnosedServer): string =>
  onlinePlayers.length > 0 ? `${playerCount} (${onlinePlayers.join(', ')})` : String(playerCount);

/**
 * Leaves out a missing part, so that no stray space remains.
 */
const engine = ({ engineName, engineVersion }: DiagnosedServer): string =>
  [engineName, engineVersion].filter(Boolean).join(' ');

/** One server in one line, to paste into a message to support. */
const reportOf = (server: DiagnosedServer): string => {
  // A full example: "Lobby (online): Paper (130) - MC 1.21 - Players: 2 (Ann, Bo) - RAM: 4096 MB".
  // The fixed words are English in every interface language.
  const { name, status, engineName, engineVersion, gameVersion, ramMb } = server;
  const program = engineVersion ? `${engineName} (${engineVersion})` : engineName;
  // A memory size of 0 or none is dropped from the copied line, whereas the table shows the text
  // for the default in that case.
  const ram = ramMb ? ` - RAM: ${ramMb} MB` : '';
  return `${name} (${status}): ${program} - MC ${gameVersion} - Players: ${players(server)}${ram}`;
};

/**
 * The header and each row are separate grids, which line up only because they share these tracks,
 * gaps and side padding. There are five tracks for five cells, so the header starts with an empty
 * one above the names. The zero minimum lets long texts be cut instead of widening a column.
 */
const COLUMNS =
  'grid grid-cols-[minmax(0,1.4fr)_minmax(0,1fr)_5.5rem_minmax(0,1fr)_5rem] gap-2 px-1.5 text-xs';

export function RunningServers({ servers }: { readonly servers: SystemDiagnosticsReport['servers'] }) {
  const { t } = useTranslation('common');
  const { copied, copy } = useCopy();
  const { runningServers, runningCount, totalConfigured } = servers;
  return (
    <Section
      icon={Server}
      title={t('diagnostics.servers')}
      end={
        <Badge>
          {t('diagnostics.serversRunningTotal', { running: runningCount, total: totalConfigured })}
        </Badge>
      }
    >
      {runningServers.length === 0 && (
        <p className="px-1.5 py-1 text-xs text-muted">{t('diagnostics.noServers')}</p>
      )}
      {runningServers.length > 0 && (
        <div className={cx(COLUMNS, 'py-1 text-muted')}>
          <span />
          <span className="truncate">{t('diagnostics.engine')}</span>
          <span className="truncate">{t('diagnostics.gameVersion')}</span>
          <span className="truncate">{t('diagnostics.onlinePlayers')}</span>
          <span className="truncate text-right">{t('diagnostics.allocatedRam')}</span>
        </div>
      )}
      {runningServers.map((server) => {
        // The text is also what marks the copied row: it is compared with the last copied text, so
        // rows with identical text would light up together.
        const report = reportOf(server);
        return (
          <button
            key={server.id}
            type="button"
            title={t('diagnostics.clickToCopyServerInfo')}
            onClick={() => copy(report)}
            className={cx(
              COLUMNS,
              'min-h-11 items-center rounded-md text-left transition-colors hover:bg-raised',
              copied === report && 'bg-raised',
            )}
          >
            <span className="min-w-0">
              <span className="block truncate font-medium">
                {server.name || t('diagnostics.unnamedServer')}
              </span>
              <span
                className={cx(
                  'flex items-center gap-1.5',
                  server.status === 'online' ? 'text-online' : 'text-starting',
                )}
              >
                <span className="size-1.5 rounded-full bg-current" />
                {server.status}
              </span>
            </span>
            <span className="truncate">{engine(server)}</span>
            <span className="truncate">MC {server.gameVersion}</span>
            <span className="truncate">{players(server)}</span>
            <span className="truncate text-right tabular-nums">
              {server.ramMb ? `${server.ramMb} MB` : t('diagnostics.ramDefault')}
            </span>
          </button>
        );
      })}
    </Section>
  );
}
