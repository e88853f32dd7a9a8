/*
 * Builds the cards for gameplay, performance and security. Most rows come from the field table:
 * `PropertyRows` asks `fieldsOf` for the fields of its group that suit the server's edition and
 * version. Settings that are not in that table, such as memory, visibility and resource packs, are
 * added by hand around those rows. The switches written here change the server's record through
 * `useRecordSetting`.
 */
import { Gamepad2, Gauge, ShieldCheck } from 'lucide-react';
import { useTranslation } from '../../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../../stores/useSupabaseCacheStore';
import { SettingRow } from '../../../ui/SettingRow';
import { Switch } from '../../../ui/Switch';
import { MemoryRow } from './MemoryRow';
import { PropertyRow } from './PropertyRow';
import { fieldsOf, type PropertyField } from './property-fields';
import { ResourcePackSettings } from './ResourcePackSettings';
import { SettingsCard } from './SettingsCard';
import { useRecordSetting, useServerSettings } from './settings-context';
import { useIsContentOffered } from './useIsContentOffered';

/**
 * The property's key can serve as the React key only because `fieldsOf` filters by edition: the
 * table lists `gamemode` twice, but one edition gets it once.
 */
function PropertyRows({ group }: { readonly group: PropertyField['group'] }) {
  const { server, edition } = useServerSettings();
  return fieldsOf(group, edition, server.version).map((field) => (
    <PropertyRow key={field.key} field={field} />
  ));
}

interface Props {
  readonly id: string;
  readonly className: string;
}

/**
 * Resource packs are offered for the Java edition only, below the rows from the table.
 */
export function GameplayCard(props: Props) {
  const { t } = useTranslation('dashboard');
  const { edition } = useServerSettings();
  return (
    <SettingsCard {...props} title={t('gameplay.title')} description={t('gameplay.subtitle')} icon={Gamepad2}>
      <PropertyRows group="gameplay" />
      {edition === 'java' && <ResourcePackSettings />}
    </SettingsCard>
  );
}

/**
 * The memory row is shown for the Java edition only, as the last row of the card.
 */
export function PerformanceCard(props: Props) {
  const { t } = useTranslation('dashboard');
  const { server, edition } = useServerSettings();
  // Where the mod is on, it can be switched off, even if it does not support the server's version.
  const isContentShown = useIsContentOffered(server) || server.vezorivariveContentEnabled;
  return (
    <SettingsCard
      {...props}
      title={t('performance.title')}
      description={t('performance.subtitle')}
      icon={Gauge}
    >
      <PropertyRows group="performance" />
      {isContentShown && <ContentRow />}
      {edition === 'java' && <MemoryRow />}
    </SettingsCard>
  );
}

/**
 * A row of its own because this value is a field of the server's record and has no entry in the
 * property table.
 */
function ContentRow() {
  const { t } = useTranslation('dashboard');
  const { value, changed, change } = useRecordSetting('vezorivariveContentEnabled');
  return (
    <SettingRow
      label={t('property.vezorivariveContent')}
      explanation={t('property.vezorivariveContentDesc')}
      low
      changed={changed}
    >
      <Switch
        checked={value}
        onCheckedChange={change}
        stateText={t(value ? 'settingField.enabled' : 'settingField.disabled')}
      />
    </SettingRow>
  );
}

/**
 * Shows a setting with named values as a switch: on stores "public" and off stores "invite".
 */
function VisibilityRow() {
  const { t } = useTranslation('dashboard');
  const { value, changed, change } = useRecordSetting('visibility');
  // Without a signed-in user the switch still shows the current value but cannot be changed.
  const isSignedIn = useSupabaseCacheStore(({ snapshot }) => snapshot.user !== undefined);
  // Whatever is not "public" is shown as off.
  const isPublic = value === 'public';
  return (
    <SettingRow
      label={t('property.publicServer')}
      explanation={t('property.publicServerDesc')}
      low
      changed={changed}
    >
      <Switch
        checked={isPublic}
        onCheckedChange={(isChecked) => change(isChecked ? 'public' : 'invite')}
        disabled={!isSignedIn}
        stateText={t(isPublic ? 'settingField.enabled' : 'settingField.disabled')}
      />
    </SettingRow>
  );
}

/**
 * Visibility comes first, followed by the security fields in the order of the table.
 */
export function SecurityCard(props: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <SettingsCard
      {...props}
      title={t('security.title')}
      description={t('security.subtitle')}
      icon={ShieldCheck}
    >
      <VisibilityRow />
      <PropertyRows group="security" />
    </SettingsCard>
  );
}
