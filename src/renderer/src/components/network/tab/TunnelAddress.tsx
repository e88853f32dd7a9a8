/*
 * Shows where players reach a tunnel, next to its ping signal, and copies the address whole or in
 * parts. Host, port and full text are derived from the tunnel on each render, and the presence of
 * a port and the tunnel type select the labels and what each click reports to copyText.
 */
import { Copy } from 'lucide-react';
import { getTunnelPingTargetId } from '#shared/rules/playit-ping';
import type { TunnelInfo } from '#shared/types/tunnels';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { PlayitPingSignal } from '../latency/PlayitPingSignal';
import { addressText, publicAddressOf } from '../links/tunnel-address';
import { copyText } from './copy-text';

/**
 * Shared by the host and port buttons, so that both look like plain text until hovered.
 */
const TEXT = 'rounded-sm underline-offset-2 hover:underline';

/**
 * The public address. A click on the host or the port copies that part, because some players enter them in two fields.
 * The icon copies both.
 */
export function TunnelAddress({ tunnel }: { readonly tunnel: TunnelInfo }) {
  const { t } = useTranslation('dashboard');
  const address = publicAddressOf(tunnel);
  const fullAddress = addressText(tunnel);
  // Both forms are required, since the buttons below copy the parts as well as the full text.
  if (!address || !fullAddress) return <span title={t('tunnels.row.noAddress')}>—</span>;
  const { host, port } = address;
  const isBedrock = tunnel.tunnelType === 'nethernet';
  // Used only when there is a port. Without one, the host is the whole address and gets the label
  // for that.
  const copyHost = isBedrock ? 'tunnels.row.copyBedrockAddress' : 'tunnels.row.copyIp';
  // With a host and port 25565 on a tunnel that is not 'nethernet', the first button copies the
  // host as 'ip', the second "25565" as 'port', and the icon the full text as 'publicAddress'. A
  // tunnel that is not enabled is only muted; its buttons still copy.
  return (
    <span
      className={cx(
        'flex min-w-0 items-center gap-1 font-mono text-xs',
        tunnel.status !== 'enabled' && 'text-muted',
      )}
    >
      <span className="mr-1.5 flex shrink-0">
        <PlayitPingSignal targetId={getTunnelPingTargetId(tunnel.region)} />
      </span>
      <button
        type="button"
        title={t(port ? copyHost : 'tunnels.row.copyPublicAddress')}
        onClick={() => void copyText(host, port ? (isBedrock ? 'bedrockAddress' : 'ip') : 'publicAddress')}
        className={cx(TEXT, 'truncate')}
      >
        {host}
      </button>
      {port && (
        <>
          <span className="text-muted">:</span>
          <button
            type="button"
            aria-label={`${t('tunnels.typeDialog.table.port')} ${port}`}
            title={t(isBedrock ? 'tunnels.row.copyBedrockPort' : 'tunnels.row.copyPort')}
            onClick={() => void copyText(String(port), isBedrock ? 'bedrockPort' : 'port')}
            className={TEXT}
          >
            {port}
          </button>
        </>
      )}
      <button
        type="button"
        // Without a port, the address copies the same text, so the Tab key skips this button.
        tabIndex={port ? undefined : -1}
        aria-label={t('tunnels.row.copyPublicAddress')}
        title={t('tunnels.row.copyPublicAddress')}
        onClick={() => void copyText(fullAddress, 'publicAddress')}
        className="grid size-6 shrink-0 place-items-center rounded-md text-muted transition-colors hover:bg-raised hover:text-text"
      >
        <Copy className="size-3.5" aria-hidden />
      </button>
    </span>
  );
}
