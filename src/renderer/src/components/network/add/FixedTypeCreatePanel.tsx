/*
 * Explains what will happen when a tunnel of a preset type is requested, and lets the user choose
 * one to give up if there is no room. It goes through the cases in order: no account or no
 * suitable plan, room left, limit reached. The panel neither creates nor deletes anything; it
 * reports the picked tunnel through `onPick`, and the caller returns the choice as `deletedId`.
 */
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import { useTranslation } from '../../../locales/useTranslation';
import type { PlayitLimits } from '../limits/playit-limits';
import { TunnelPicker } from '../links/TunnelPicker';
import { PlayitUpgradeButton } from '../regions/PlayitUpgradeButton';
import { needsPremium, replaceableTunnels } from './kind-choices';

/**
 * A new tunnel type without a label here fails the type check.
 */
const LABELS = {
  'minecraft-java': 'tunnels.typeDialog.types.java',
  nethernet: 'tunnels.typeDialog.types.nethernet',
  'mc-simple-voice-chat': 'tunnels.typeDialog.types.voice',
  'minecraft-bedrock': 'tunnels.typeDialog.types.rawUdp',
  'raw-tcp': 'tunnels.typeDialog.types.rawTcp',
  'raw-tcp-udp': 'tunnels.typeDialog.types.rawTcpUdp',
} as const satisfies Record<TunnelType, string>;

interface Props {
  readonly tunnelType: TunnelType;
  /** All tunnels of the account. */
  readonly tunnels: readonly TunnelInfo[];
  readonly limits: PlayitLimits;
  readonly hasAccount: boolean;
  /** The tunnel to delete to make room. */
  readonly deletedId: string | undefined;
  readonly onPick: (tunnelId: string) => void;
}

/** Creates a tunnel of a given type, if necessary by replacing another one. */
export function FixedTypeCreatePanel(props: Props) {
  const { tunnelType, tunnels, limits, hasAccount, deletedId, onPick } = props;
  const { t } = useTranslation('dashboard');
  const label = t(LABELS[tunnelType]);
  // A missing account takes precedence: its message is shown even if the type needs a paid plan as
  // well, and the upgrade button appears only with an account.
  if (!hasAccount || needsPremium(tunnelType, limits)) {
    return (
      <div className="flex items-center justify-between gap-3">
        <div>
          <p role="status">
            {t(hasAccount ? 'tunnels.typeDialog.options.premiumRequired' : 'tunnels.linkAccountTooltip')}
          </p>
          <p className="text-muted">{t('tunnels.typeDialog.fixedPanel.withoutTunnelDesc')}</p>
        </div>
        {hasAccount && <PlayitUpgradeButton />}
      </div>
    );
  }
  // With room left there is nothing to choose, so a sentence is enough.
  if (!limits.isAtLimit(tunnelType)) {
    return <p>{t('tunnels.typeDialog.fixedPanel.notAtLimitDesc', { label })}</p>;
  }
  const { protocols, candidates } = replaceableTunnels(tunnelType, tunnels, limits);
  const quota = {
    tcp: t('tunnels.typeDialog.fixedPanel.quotaTcp', { tcpUsed: limits.tcp.used, tcpMax: limits.tcp.max }),
    udp: t('tunnels.typeDialog.fixedPanel.quotaUdp', { udpUsed: limits.udp.used, udpMax: limits.udp.max }),
    both: t('tunnels.typeDialog.fixedPanel.quotaBoth', {
      tcpUsed: limits.tcp.used,
      tcpMax: limits.tcp.max,
      udpUsed: limits.udp.used,
      udpMax: limits.udp.max,
    }),
  };
  // With ['tcp'] and 4 of 4 used, the text is `quotaTcp` with 4 and 4. Two protocols select
  // `both`, and an empty list falls back to `udp`.
  const quotaText = quota[protocols.length > 1 ? 'both' : (protocols[0] ?? 'udp')];
  return (
    <div className="flex flex-col gap-3">
      <p>{t('tunnels.typeDialog.fixedPanel.atLimitDesc', { quotaText, label })}</p>
      <TunnelPicker
        label={t('tunnels.typeDialog.fixedPanel.deleteAndCreate')}
        tunnels={candidates}
        value={deletedId}
        onPick={({ tunnelId }) => onPick(tunnelId)}
        empty={t('tunnels.typeDialog.fixedPanel.noTunnelsToDelete')}
      />
    </div>
  );
}
