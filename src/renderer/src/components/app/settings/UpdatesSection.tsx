/*
 * Shows the switches for automatic updates and the beta channel. Both write to the shared draft,
 * so nothing is stored until the draft is saved. Turning automatic updates off takes a detour
 * through a confirmation dialog, while turning them on edits the draft directly. Whether the
 * installation can update itself decides if the first row appears and which hints stand under the
 * second.
 */
import { Info } from 'lucide-react';
import { useEffect, useState } from 'react';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { DisableAutoUpdatesDialog } from './DisableAutoUpdatesDialog';
import { SettingsGroup } from './SettingsGroup';
import type { SettingsDraft } from './settings-draft';

/**
 * Whether this installation can update itself. Until the host has answered, true, as for most installations.
 */
function useCanUpdateItself(): boolean {
  const [canUpdate, setCanUpdate] = useState(true);
  useEffect(() => {
    // Keeps a late answer from setting state after unmounting. A rejected call changes nothing, so
    // the initial true remains.
    let isShown = true;
    host()
      .isAutoUpdateSupported()
      .then(
        (answer) => isShown && setCanUpdate(answer),
        () => {},
      );
    return () => {
      isShown = false;
    };
  }, []);
  return canUpdate;
}

export function UpdatesSection({ draft }: { readonly draft: SettingsDraft }) {
  const { t } = useTranslation('settings');
  const canUpdateItself = useCanUpdateItself();
  // Set when the user turns the switch off. The draft stays unedited until the dialog confirms, so
  // the switch remains on in the meantime and after a cancel.
  const [isAsking, setIsAsking] = useState(false);
  /** A change to the beta channel takes effect after a restart, so the hint stays until the dialog closes. */
  const [wasBeta] = useState(draft.stored.updateChannel === 'beta');
  // Follows the edits, whereas `wasBeta` keeps the stored value of the first render. Starting from
  // 'latest', turning the switch on gives true and false, so the restart hint appears, and saving
  // does not remove it. Starting from 'beta', the hint never appears.
  const isBeta = draft.values.updateChannel === 'beta';
  return (
    <SettingsGroup>
      {canUpdateItself && (
        <SettingRow
          label={t('updateChannel.automaticUpdates')}
          description={t('updateChannel.automaticUpdatesDescription')}
          changed={draft.isChanged('autoUpdatesEnabled')}
        >
          <Switch
            checked={draft.values.autoUpdatesEnabled}
            onCheckedChange={(isOn) => (isOn ? draft.edit({ autoUpdatesEnabled: true }) : setIsAsking(true))}
            disabled={draft.isSaving}
          />
        </SettingRow>
      )}
      <SettingRow
        label={t('updateChannel.betaChannel')}
        description={
          <>
            {t('updateChannel.betaChannelDescription')}
            {(isBeta || !canUpdateItself) && ` ${t('updateChannel.stableByHand')}`}
            {isBeta && !wasBeta && canUpdateItself && (
              <strong className="mt-1 flex items-center gap-2 font-medium text-text">
                <Info aria-hidden className="size-3.5 text-accent" />
                {t('updateChannel.restartForBeta')}
              </strong>
            )}
          </>
        }
        changed={draft.isChanged('updateChannel')}
      >
        <Switch
          checked={isBeta}
          onCheckedChange={(isOn) => draft.edit({ updateChannel: isOn ? 'beta' : 'latest' })}
          disabled={draft.isSaving}
        />
      </SettingRow>
      <DisableAutoUpdatesDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        onConfirm={() => draft.edit({ autoUpdatesEnabled: false })}
      />
    </SettingsGroup>
  );
}
