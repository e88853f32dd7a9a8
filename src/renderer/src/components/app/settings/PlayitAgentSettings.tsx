/*
 * Loads the agent's settings from the host, lets the user change them locally and sends them back
 * when the button is pressed. A single state value holds either nothing yet, a failure or the
 * settings, and the controls appear only in the last case. These edits bypass the settings draft
 * of the dialog, so its save and discard do not cover them.
 */
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import type { PlayitAgentRegion } from '#shared/rules/tunnel-regions';
import type { PlayitAgentSettingsState } from '#shared/types/contract/network/tunnels';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Select } from '../../ui/Select';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { useRegionNames } from './PlayitRegionSelect';
import { SettingsGroup } from './SettingsGroup';

/**
 * The connection of this computer to the tunnel service. These settings have their own button to apply them.
 */
export function PlayitAgentSettings({ isLinked }: { readonly isLinked: boolean }) {
  const { t } = useTranslation('common');
  const [settings, setSettings] = useState<PlayitAgentSettingsState | 'failed'>();
  const [isApplying, setIsApplying] = useState(false);
  // Leaves out the global entry, which is a choice for new tunnels but not for the agent; this
  // also narrows the type to the regions that the agent's list accepts.
  const regions = useRegionNames().flatMap(({ value, label }) =>
    value === 'global' ? [] : [{ value, label }],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: each account has its own settings.
  useEffect(() => {
    // Belongs to one run of the effect. After the link state changes or the component goes away, a
    // late answer is ignored and cannot replace newer settings.
    let isCurrent = true;
    // Shows the waiting state again, so the previous account's values are not on screen during
    // loading.
    setSettings(undefined);
    host()
      .getPlayitAgentSettings()
      .then(
        (answer) => isCurrent && setSettings(answer),
        () => isCurrent && setSettings('failed'),
      );
    return () => {
      isCurrent = false;
    };
  }, [isLinked]);

  if (!settings || settings === 'failed') {
    return (
      <SettingsGroup>
        <SettingRow label={t('playitRegion.agentTitle')} description={t('playitRegion.agentHint')}>
          {/* These texts also serve a failed change and a running latency test. */}
          <span role="status" className="text-xs text-muted">
            {t(settings ? 'playitRegion.agentFailed' : 'playitPing.testing')}
          </span>
        </SettingRow>
      </SettingsGroup>
    );
  }

  // The agent may allow IPv6 although it is not available now. The switch then shows off and is
  // locked, but allowIpv6 keeps its value and apply sends it unchanged.
  const { region, allowIpv6, ipv6Available } = settings;
  const isDisabled = isApplying || !isLinked;
  const apply = async () => {
    setIsApplying(true);
    try {
      // The host's answer replaces the local values, so the screen shows what was actually
      // applied. After a failure the user's choices stay and can be sent again.
      setSettings(await host().updatePlayitAgentSettings({ region, allowIpv6 }));
      toast.success(t('playitRegion.agentSaved'));
    } catch (error) {
      toastFailure(t('playitRegion.agentFailed'), error);
    }
    setIsApplying(false);
  };

  return (
    <SettingsGroup>
      <SettingRow label={t('playitRegion.agentRegion')} description={t('playitRegion.agentHint')}>
        <Select<PlayitAgentRegion>
          value={region}
          onValueChange={(chosen) => setSettings({ ...settings, region: chosen })}
          options={[{ value: 'automatic', label: t('playitRegion.automatic') }, ...regions]}
          disabled={isDisabled}
          className="w-48! shrink-0"
        />
      </SettingRow>
      <SettingRow
        label={t('playitRegion.allowIpv6')}
        description={ipv6Available ? undefined : t('playitRegion.ipv4Only')}
      >
        <Switch
          checked={allowIpv6 && ipv6Available}
          onCheckedChange={(isOn) => setSettings({ ...settings, allowIpv6: isOn })}
          disabled={isDisabled || !ipv6Available}
        />
      </SettingRow>
      <div className="flex justify-end px-4 py-2.5">
        <Button disabled={!isLinked} loading={isApplying} onClick={() => void apply()}>
          {t(isApplying ? 'playitRegion.applying' : 'playitRegion.saveAgent')}
        </Button>
      </div>
    </SettingsGroup>
  );
}
