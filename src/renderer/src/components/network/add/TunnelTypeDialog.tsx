/*
 * Adds a tunnel to a server, either by creating one or by linking one that exists. Creation takes
 * two steps in the same dialog: the type first, then the region. Linking ends in the first step.
 * The picks live in local state that is reset when the dialog opens, except the type, which the
 * caller holds. The dialog does not create or link anything itself: it hands the region or a
 * tunnel id to callbacks from its props and closes in an order that depends on the mode.
 */
import { useId, useState } from 'react';
import { isBedrockServer } from '#shared/rules/crossplay';
import {
  canUseTunnelRegion,
  isPlayitCreationRegion,
  type PlayitCreationRegion,
} from '#shared/rules/tunnel-regions';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelType } from '#shared/types/tunnels';
import { useBusy } from '../../../hooks/useBusy';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { toastFailure } from '../../../lib/failure-text';
import { useTranslation } from '../../../locales/useTranslation';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { useUserPreferencesSelector } from '../../../stores/useUserPreferencesGlobalStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { ScrollArea } from '../../ui/ScrollArea';
import { TabPanel, Tabs } from '../../ui/Tabs';
import { usePlayitLimits } from '../limits/playit-limits';
import { QuotaBadges } from '../limits/QuotaBadges';
import { TunnelPicker } from '../links/TunnelPicker';
import { tunnelHasPublicAddress } from '../links/tunnel-address';
import { PlayitRegionChoices } from '../regions/PlayitRegionChoices';
import { PlayitUpgradeButton } from '../regions/PlayitUpgradeButton';
import { fetchAgentData } from '../tunnel-requests';
import { FixedTypeCreatePanel } from './FixedTypeCreatePanel';
import { KindChoice } from './KindChoice';
import { kindObstacle, needsPremium } from './kind-choices';

/** The user chooses the type, or the type is fixed and the new tunnel may replace another one. */
type Mode =
  | {
      /**
       * Optional, so a caller that leaves it out gets the free choice of type. A check of
       * `props.fixedType` also tells TypeScript which of the callbacks exist.
       */
      readonly fixedType?: false;
      /** Opens with the list of existing tunnels. */
      readonly opensOnLink?: boolean;
      /**
       * The caller must pass the new type back as `selectedTunnelType`, because the dialog keeps
       * no copy of it.
       */
      readonly onTunnelTypeChange: (kind: TunnelType) => void;
      /**
       * Gets only the region, since the caller already holds the type. Closing the dialog
       * afterwards is up to the caller.
       */
      readonly onConfirm: (region: PlayitCreationRegion) => void;
    }
  | {
      readonly fixedType: true;
      /** Continues after the dialog has closed. Rejects when the creation fails. */
      readonly onCreateFixed: (
        deleteTunnelId: string | null,
        region: PlayitCreationRegion,
      ) => Promise<unknown>;
      /** Continues without a tunnel, where that is possible. */
      readonly onWithoutTunnel?: () => void;
    };

type Props = Mode & {
  readonly open: boolean;
  readonly onClose: () => void;
  /** The server that gets the tunnel. */
  readonly server: ServerRecord;
  readonly selectedTunnelType: TunnelType;
  /** The dialog stays open only if this returns or resolves with false. */
  readonly onLinkExisting: (tunnelId: string) => unknown;
};

/** The region for a new tunnel: the user's choice, or the default region if this type supports it. */
function useRegion(kind: TunnelType) {
  // A plan counts as paid only when this is exactly true, so an unknown plan gives no choice of
  // region.
  const hasRegions = useTunnelsStore(({ meta }) => meta.hasPremium === true);
  const usual = useUserPreferencesSelector(({ defaultPlayitRegion }) => defaultPlayitRegion);
  // Undefined means that the user has picked nothing since the dialog opened, so the saved default
  // applies.
  const [chosen, choose] = useState<PlayitCreationRegion>();
  const preferredRegion = chosen ?? (isPlayitCreationRegion(usual) ? usual : 'global');
  // Worked out on each render, because the user can pick a region, go back and change the type. A
  // region that does not suit the new type gives 'global', but `chosen` keeps the pick, so it
  // applies again when a suitable type is selected.
  const region = hasRegions && canUseTunnelRegion(preferredRegion, kind) ? preferredRegion : 'global';
  return { hasRegions, region, choose };
}

/** Creates a tunnel for a server, or links an existing one. */
export function TunnelTypeDialog(props: Props) {
  const { open, onClose, server, selectedTunnelType: kind, onLinkExisting, fixedType } = props;
  const { t } = useTranslation(['dashboard', 'common']);
  const panelId = useId();
  const limits = usePlayitLimits();
  const all = useTunnelsStore((state) => state.tunnels);
  // A fixed type can only reuse tunnels of exactly that type. With a free choice the type does not
  // matter, but the tunnel must pass the address check.
  const offered = fixedType
    ? all.filter(({ tunnelType }) => tunnelType === kind)
    : all.filter(tunnelHasPublicAddress);
  const hasAccount = useTunnelsStore(({ meta }) => meta.accountStatus !== 'unlinked');
  const { hasRegions, region, choose } = useRegion(kind);

  const [mode, setMode] = useState<'create' | 'link'>('create');
  const [isAtRegion, setIsAtRegion] = useState(false);
  const [linkedId, setLinkedId] = useState<string>();
  const [deletedId, setDeletedId] = useState<string>();
  const { isBusy, during } = useBusy();
  // State from an earlier opening would otherwise remain, such as a tunnel marked for deletion or
  // the region step.
  useOnOpen(open, () => {
    // A fixed type starts on the list if there is something to reuse: one matching tunnel opens
    // 'link', none opens 'create'. With a free choice the caller's `opensOnLink` decides, even if
    // the list is empty.
    setMode((props.fixedType ? offered.length > 0 : props.opensOnLink) ? 'link' : 'create');
    setIsAtRegion(false);
    setLinkedId(undefined);
    setDeletedId(undefined);
    choose(undefined);
    // The dialog opens without waiting for this request. The empty handler keeps a failure from
    // becoming an unhandled rejection.
    void fetchAgentData().catch(() => {});
  });

  // Set only for a fixed type, because only that mode lets the user give up another tunnel to make
  // room.
  const needsFreeSlot = fixedType && limits.isAtLimit(kind);
  // A fixed type at its limit has to wait for a pick: with `deletedId` undefined the button is
  // disabled, and with a tunnel picked it is enabled. A free choice has no such way out, so any
  // obstacle, including 'full', blocks it.
  const canContinue = fixedType
    ? hasAccount && !needsPremium(kind, limits) && (!needsFreeSlot || deletedId !== undefined)
    : !kindObstacle(kind, limits, isBedrockServer(server));

  const link = async () => {
    if (!linkedId) return;
    // Only an exact false keeps the dialog open, so a callback that returns nothing closes it. A
    // rejection skips `onClose` as well, which leaves the pick in place for another try.
    await during(async () => {
      if ((await onLinkExisting(linkedId)) !== false) onClose();
    }, t('tunnels.typeDialog.toasts.failedToUseTunnel'));
  };
  const create = () => {
    if (!props.fixedType) return props.onConfirm(region);
    // Closes first, because the creation may take longer than the dialog should stay. A failure
    // therefore appears as a toast.
    onClose();
    // The id is passed on only while the quota is still full. If a place has become free since the
    // pick, `needsFreeSlot` is false and null is passed, so no tunnel is given up without need.
    props
      .onCreateFixed(needsFreeSlot && deletedId ? deletedId : null, region)
      .catch((problem) => toastFailure(t('tunnels.toasts.failedToCreate'), problem));
  };

  // The user gets here through the continue button, which requires `canContinue`. This is the last
  // click before a tunnel may be deleted, so the button then changes both its colour and its text.
  const regionStep = {
    title: t('playitRegion.chooseTitle'),
    description: t('playitRegion.chooseHint'),
    footerNote: (
      <Button variant="quiet" className="-ml-3" onClick={() => setIsAtRegion(false)}>
        {t('playitRegion.back')}
      </Button>
    ),
    footer: (
      <>
        {!hasRegions && <PlayitUpgradeButton />}
        <Button variant={needsFreeSlot ? 'danger' : 'main'} onClick={create}>
          {t(
            needsFreeSlot
              ? 'tunnels.typeDialog.fixedPanel.deleteAndCreate'
              : 'tunnels.typeDialog.createTunnel',
          )}
        </Button>
      </>
    ),
    children: <PlayitRegionChoices value={region} onChange={choose} tunnelTypes={[kind]} />,
  };
  // The main button depends on the tab: 'create' only moves on to the region step, while 'link'
  // does its work here.
  const firstStep = {
    title: t(fixedType ? 'tunnels.typeDialog.chooseTitle' : 'tunnels.typeDialog.addTitle'),
    description: t(fixedType ? 'tunnels.typeDialog.chooseDesc' : 'tunnels.typeDialog.addDesc'),
    footerNote: <QuotaBadges limits={limits} />,
    footer: (
      <>
        <Button variant="quiet" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        {props.fixedType && props.onWithoutTunnel && (
          <Button
            onClick={() => {
              // Same order as in `create`: the dialog closes before the caller goes on.
              onClose();
              props.onWithoutTunnel?.();
            }}
          >
            {t('tunnels.typeDialog.fixedPanel.withoutTunnel')}
          </Button>
        )}
        {mode === 'create' ? (
          <Button variant="main" disabled={!canContinue} onClick={() => setIsAtRegion(true)}>
            {t('playitRegion.continue')}
          </Button>
        ) : (
          <Button variant="main" disabled={!linkedId} loading={isBusy} onClick={() => void link()}>
            {t(isBusy ? 'tunnels.typeDialog.working' : 'tunnels.typeDialog.linkTunnel')}
          </Button>
        )}
      </>
    ),
    children: (
      <div className="flex flex-col gap-4">
        <Tabs
          label={t('tunnels.typeDialog.addTitle')}
          panelId={panelId}
          value={mode}
          onValueChange={setMode}
          tabs={[
            { id: 'create', label: t('tunnels.typeDialog.tabs.createNew') },
            { id: 'link', label: t('tunnels.typeDialog.tabs.linkExisting'), count: offered.length },
          ]}
        />
        <TabPanel id={panelId} value={mode}>
          {mode === 'link' ? (
            <TunnelPicker
              label={t('tunnels.typeDialog.tabs.linkExisting')}
              tunnels={offered}
              value={linkedId}
              onPick={({ tunnelId }) => setLinkedId(tunnelId)}
              empty={t(fixedType ? 'tunnels.typeDialog.table.emptyFixed' : 'tunnels.typeDialog.table.empty')}
            />
          ) : props.fixedType ? (
            <FixedTypeCreatePanel
              tunnelType={kind}
              tunnels={all}
              limits={limits}
              hasAccount={hasAccount}
              deletedId={deletedId}
              onPick={setDeletedId}
            />
          ) : (
            <KindChoice
              kind={kind}
              onChange={props.onTunnelTypeChange}
              limits={limits}
              isBedrockServer={isBedrockServer(server)}
              onLinkExisting={() => setMode('link')}
            />
          )}
        </TabPanel>
      </div>
    ),
  };
  // Both steps have the same shape and share one Dialog, so going back and forth does not close
  // it. `children` is taken out because it belongs inside the scroll area, while the rest are
  // props of the dialog.
  const { children, ...step } = isAtRegion ? regionStep : firstStep;
  return (
    <Dialog open={open} onOpenChange={onClose} width="medium" height={592} fills {...step}>
      <ScrollArea fade className="-mx-5 min-h-0 flex-1">
        <div className="px-5 pt-1 pb-5">{children}</div>
      </ScrollArea>
    </Dialog>
  );
}
