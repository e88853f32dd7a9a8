/*
 * Lets the user pick a region, sends one request for the whole target and lists the outcome for
 * each tunnel. The chosen region, the port switch and the results are local state that is reset
 * for each opening. The target says what the host shall move, while the tunnels serve the display:
 * the preselected region, the supported regions and the affected servers. The results also decide
 * whether restart notices appear below them.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { isPlayitCreationRegion, type PlayitCreationRegion } from '#shared/rules/tunnel-regions';
import type { TunnelRegionResult } from '#shared/types/contract/network/tunnels';
import type { TunnelInfo } from '#shared/types/tunnels';
import { useBusy } from '../../../hooks/useBusy';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { cx } from '../../../lib/cx';
import { failureText } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { serverOfTunnel } from '../links/tunnel-use';
import { RestartNotice } from '../reachability/RestartNotice';
import { PlayitRegionChoices } from './PlayitRegionChoices';
import { PlayitUpgradeButton } from './PlayitUpgradeButton';

interface Props {
  readonly open: boolean;
  readonly onClose: () => void;
  /** All tunnels of a server, or a single tunnel. */
  readonly target: { readonly serverId: string } | { readonly tunnelId: string };
  /** The tunnels that `target` refers to. */
  readonly tunnels: readonly TunnelInfo[];
}

/** Moves tunnels to another region, and shows the result for each. */
export function PlayitRegionChangeDialog({ open, onClose, target, tunnels }: Props) {
  const { t } = useTranslation('common');
  // While this is still undefined, it counts as no premium, so the main button stays disabled.
  const hasPremium = useTunnelsStore(({ meta }) => meta.hasPremium === true);
  // All tunnels and not just those of the target, to find a name for each result. Without a name,
  // the id is shown.
  const names = useTunnelsStore((state) => state.tunnels);
  const servers = useServerListStore((state) => state.servers);
  // A set, so that a server with two tunnels gets one restart notice and not two. Tunnels without
  // a server add nothing.
  const serverIds = new Set(tunnels.flatMap(({ tunnelId }) => serverOfTunnel(servers, tunnelId)?.id ?? []));
  const [region, setRegion] = useState<PlayitCreationRegion>('global');
  // The switch for this is shown if at least one tunnel is not of the type "minecraft-java"; an
  // unknown type counts as such.
  const [allowPortChange, setAllowPortChange] = useState(false);
  // Empty until an answer arrives, which also keeps the restart notices hidden.
  const [results, setResults] = useState<readonly TunnelRegionResult[]>([]);
  const { isBusy, during } = useBusy();
  useOnOpen(open, () => {
    // With several tunnels, the region of the first one is preselected. A region that cannot be
    // chosen for new tunnels, or none at all, becomes "global".
    const present = tunnels[0]?.region;
    setRegion(isPlayitCreationRegion(present) ? present : 'global');
    setAllowPortChange(false);
    setResults([]);
  });

  const submit = () =>
    during(async () => {
      // The target is spread into the request, so it carries either a serverId or a tunnelId.
      const answer = await host().changePlayitTunnelRegions({ ...target, region, allowPortChange });
      setResults(answer);
      // The length check is needed because every() is true for an empty list, which would report a
      // success without any result. If one of two tunnels fails, there is no toast, and the lines
      // below show both outcomes.
      if (answer.length > 0 && answer.every(({ success }) => success)) {
        toast.success(t('playitRegion.changeRequested'));
      }
    }, t('playitRegion.changeFailed'));

  // While a request runs, attempts to close the dialog are ignored, so that its result is not
  // missed.
  return (
    <Dialog
      open={open}
      onOpenChange={() => isBusy || onClose()}
      width="medium"
      title={t('serverId' in target ? 'playitRegion.changeAll' : 'playitRegion.change')}
      description={t('playitRegion.changeHint')}
      footer={
        <>
          <Button variant="quiet" className="mr-auto -ml-3" disabled={isBusy} onClick={onClose}>
            {t('playitRegion.close')}
          </Button>
          {!hasPremium && <PlayitUpgradeButton />}
          <Button
            variant="main"
            disabled={!hasPremium || tunnels.length === 0}
            loading={isBusy}
            onClick={() => void submit()}
          >
            {t(isBusy ? 'playitRegion.applying' : 'playitRegion.change')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <PlayitRegionChoices
          value={region}
          onChange={(next) => {
            // The old results belong to the region chosen before, so they must not stay next to a
            // new choice.
            setRegion(next);
            setResults([]);
          }}
          tunnelTypes={tunnels.map(({ tunnelType }) => tunnelType ?? '')}
          disabled={isBusy}
        />
        {tunnels.some(({ tunnelType }) => tunnelType !== 'minecraft-java') && (
          <div className="-mx-0.5 rounded-xl border">
            <SettingRow low label={t('playitRegion.allowPortChange')}>
              <Switch checked={allowPortChange} onCheckedChange={setAllowPortChange} disabled={isBusy} />
            </SettingRow>
          </div>
        )}
        <div role="status" className="selectable flex flex-col gap-1 text-xs empty:hidden">
          {results.map(({ tunnelId, success, failure }) => (
            <p key={tunnelId} className={cx('wrap-anywhere', success ? 'text-online' : 'text-danger')}>
              {names.find((tunnel) => tunnel.tunnelId === tunnelId)?.name || tunnelId}:{' '}
              {t(success ? 'playitRegion.changeRequested' : 'playitRegion.changeFailed')}
              {failure && ` (${failureText({ failure })})`}
            </p>
          ))}
        </div>
        {results.length > 0 && [...serverIds].map((id) => <RestartNotice key={id} serverId={id} />)}
      </div>
    </Dialog>
  );
}
