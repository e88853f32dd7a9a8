/*
 * Shows the server's resource pack as a button that opens the dialog for managing it, and below
 * that a checkbox for whether players must accept the pack. The two parts are saved differently:
 * the dialog has the host upload or remove the pack at once, while the checkbox changes a property
 * that waits for the common save button.
 */
import { useState } from 'react';
import { useTranslation } from '../../../../locales/useTranslation';
import { ChangedDot } from '../../../ui/ChangedDot';
import { Checkbox } from '../../../ui/Checkbox';
import { Explanation } from '../../../ui/Explanation';
import { SettingRow } from '../../../ui/SettingRow';
import { TEXT_CONTROL } from '../../../ui/text-control';
import { PackIcon } from './PackIcon';
import { formatBytes } from './pack-rules';
import { ResourcePackDialog } from './ResourcePackDialog';
import { useProperty, useServerSettings } from './settings-context';

/** The resource pack that players are offered when they join. */
export function ResourcePackSettings() {
  const { t } = useTranslation('dashboard');
  const { server, changeProperty } = useServerSettings();
  // The pack is read from the server record and not copied into state, so the row and the dialog
  // show the same pack and follow the record when it changes.
  const { resourcePack: pack } = server;
  // The property is text, and just "true" ticks the box. Without a pack the checkbox is disabled,
  // but its stored value stays as it is and is still shown.
  const { value, changed } = useProperty('require-resource-pack');
  // The dialog stays mounted while this is false, so it clears its own choices when it closes.
  const [isOpen, setIsOpen] = useState(false);

  return (
    <>
      <SettingRow label={t('resourcePack.title')} explanation={t('resourcePack.desc')} low stacked>
        <button
          type="button"
          onClick={() => setIsOpen(true)}
          className={`${TEXT_CONTROL} flex items-center gap-3 p-2 text-left`}
        >
          {pack ? <PackIcon source={pack.iconDataUri} /> : <PackIcon isMissing />}
          <span className="flex min-w-0 flex-col">
            <span className="truncate font-medium">
              {pack?.packName ?? t('resourcePack.uploadResourcePack')}
            </span>
            <span className="truncate text-xs text-muted">
              {pack ? `${pack.fileName} · ${formatBytes(pack.size)}` : t('resourcePack.noPackConfigured')}
            </span>
          </span>
        </button>
      </SettingRow>
      <div className="relative flex items-center gap-2 px-4 py-1.5">
        {changed && <ChangedDot className="absolute left-1.5" />}
        <Checkbox
          checked={value === 'true'}
          disabled={!pack}
          onCheckedChange={(on) => changeProperty('require-resource-pack', String(on))}
        >
          {t('resourcePack.requireResourcePack')}
        </Checkbox>
        <Explanation about={t('resourcePack.requireResourcePack')}>
          {t('resourcePack.requireResourcePackDesc')}
        </Explanation>
      </div>
      <ResourcePackDialog open={isOpen} onClose={() => setIsOpen(false)} server={server} pack={pack} />
    </>
  );
}
