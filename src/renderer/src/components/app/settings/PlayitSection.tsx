/*
 * Shows the state of the tunnel account and opens the dialogs for linking, managing and unlinking
 * it. The account data comes from the tunnels store, while this component holds only which dialog
 * is open. The link state is also passed to the agent settings, which load again when it changes.
 * Accounts with premium get a region choice that is saved as soon as it is made, without the
 * settings draft.
 */
import { useEffect, useState } from 'react';
import { isPlayitCreationRegion } from '#shared/rules/tunnel-regions';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { isAccountLinked, useTunnelsStore } from '../../../stores/useTunnelsStore';
import { useUserPreferencesSelector } from '../../../stores/useUserPreferencesGlobalStore';
import { PlayitAccountDialog } from '../../network/account/PlayitAccountDialog';
import { PlayitPingButton } from '../../network/latency/PlayitPingButton';
import { usePlayitLimits } from '../../network/limits/playit-limits';
import { QuotaBadges } from '../../network/limits/QuotaBadges';
import { PlayitUpgradeButton } from '../../network/regions/PlayitUpgradeButton';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { SettingRow } from '../../ui/SettingRow';
import { PlayitAgentSettings } from './PlayitAgentSettings';
import { PlayitRegionSelect } from './PlayitRegionSelect';
import { SettingsGroup, withoutColon } from './SettingsGroup';
import { UnlinkDialog } from './UnlinkDialog';

/**
 * Text and badge color for each account state. The keys must match the values that account can
 * take below.
 */
const STATES = {
  none: { text: 'playit.noAccountLinked', tone: 'plain' },
  guest: { text: 'playit.guestAccount', tone: 'starting' },
  linked: { text: 'playit.linkedAccount', tone: 'online' },
} as const;

/** The account at the tunnel service. All changes here take effect at once. */
export function PlayitSection() {
  const { t } = useTranslation('settings');
  const { failureText } = useHostTexts();
  // The selector is defined beside the store, so this section does not decide for itself what
  // counts as linked.
  const isLinked = useTunnelsStore(isAccountLinked);
  const meta = useTunnelsStore((state) => state.meta);
  const limits = usePlayitLimits();
  const [isInfoShown, setIsInfoShown] = useState(false);
  const [isLinkShown, setIsLinkShown] = useState(false);
  const [isUnlinking, setIsUnlinking] = useState(false);
  // Any status other than guest counts as linked here. That is only right together with the next
  // line, which puts none first for an account that is not linked.
  const guestOrLinked = meta.accountStatus === 'guest' ? 'guest' : 'linked';
  // For example, a linked account with the status guest gives guest and the starting tone, while
  // without a link the result is none whatever the status says.
  const account = isLinked ? guestOrLinked : 'none';
  const { text, tone } = STATES[account];

  // Asks for the agent data once when the section appears. The answer is not used here, since
  // everything shown is read from the store, and a failure is swallowed so that it does not become
  // an unhandled rejection.
  useEffect(() => {
    host()
      .ipc.invoke(IPC_CHANNELS.GET_AGENT_DATA)
      .catch(() => {}); // the last known data stays
  }, []);

  return (
    <div className="flex flex-col gap-2">
      <SettingsGroup title={t('playit.title')}>
        <div className="flex flex-col gap-3 border-b px-4 py-3 last:border-b-0">
          <div>
            <p className="flex flex-wrap items-center gap-2 font-medium">
              {t('playit.status')}
              <Badge tone={tone}>{t(text)}</Badge>
              {isLinked && meta.connectionState === 'reconnecting' && (
                <Badge tone="starting">{t('playit.reconnecting')}</Badge>
              )}
            </p>
            <p className="text-xs text-muted">{t('playit.manageDescription')}</p>
          </div>
          {meta.agentFailure && (
            <Notice form="line" tone="error" title={t('setup:serverStartup.onlyInYourNetwork')}>
              {failureText(meta.agentFailure)}
            </Notice>
          )}
          {isLinked && (
            <p className="flex items-center gap-2 text-xs text-muted">
              {t('playit.freeAllocations')}
              <QuotaBadges limits={limits} />
            </p>
          )}
          <div className="flex flex-wrap gap-2">
            <Button
              variant={isLinked ? 'plain' : 'soft'}
              onClick={() => (isLinked ? setIsInfoShown(true) : setIsLinkShown(true))}
            >
              {t(account === 'linked' ? 'playit.manageAccount' : 'playit.linkAccount')}
            </Button>
            {!meta.hasPremium && <PlayitUpgradeButton />}
            <PlayitPingButton />
            {isLinked && (
              <Button variant="quietDanger" className="ml-auto" onClick={() => setIsUnlinking(true)}>
                {t('playit.unlinkAccount')}
              </Button>
            )}
          </div>
        </div>
        {meta.hasPremium && <DefaultRegion />}
      </SettingsGroup>
      <PlayitAgentSettings isLinked={isLinked} />
      <PlayitAccountDialog
        showGuestAccountInfo={isInfoShown}
        setShowGuestAccountInfo={setIsInfoShown}
        showLoginPrompt={isLinkShown}
        setShowLoginPrompt={setIsLinkShown}
      />
      <UnlinkDialog open={isUnlinking} onOpenChange={setIsUnlinking} />
    </div>
  );
}

/** The region of new tunnels, for accounts that can choose one. */
function DefaultRegion() {
  const { t } = useTranslation('settings');
  // Read from the stored preferences and not from a draft, so the select shows a new region only
  // once the preference itself has changed.
  const preferred = useUserPreferencesSelector((preferences) => preferences.defaultPlayitRegion);
  const [isSaving, setIsSaving] = useState(false);

  // Saves at once and locks the select meanwhile, so two choices cannot overlap.
  const save = async (region: string) => {
    setIsSaving(true);
    try {
      const answer = await host().setUserPreference('defaultPlayitRegion', region);
      // The host can report a refusal in a normal answer. Throwing it leads refusals and broken
      // calls to the same toast.
      if (!answer.success) throw answer;
    } catch (problem) {
      toastFailure(t('playitRegion.saveFailed'), problem);
    }
    // Reached after success and failure alike, because the catch does not throw again.
    setIsSaving(false);
  };

  // A stored value that is missing or no longer a known region is shown as global; it is not
  // overwritten until the user picks something.
  return (
    <SettingRow
      label={withoutColon(t('playitRegion.defaultLabel'))}
      description={t('playitRegion.defaultHint')}
    >
      <PlayitRegionSelect
        value={isPlayitCreationRegion(preferred) ? preferred : 'global'}
        onChange={(region) => void save(region)}
        disabled={isSaving}
      />
    </SettingRow>
  );
}
