/*
 * Shows the optional services of a new server in one card, with switches that write straight to
 * the wizard's configuration. The list of services is fixed, but the content service is left out
 * unless it is offered for the chosen server type and game version. A service with an obstacle
 * keeps its place and shows the reason instead of its switch and description.
 */
import { Archive, Store, Wifi } from 'lucide-react';
import { type ComponentType, useEffect } from 'react';
import { canHaveTunnel, SERVER_KINDS } from '#shared/rules/server-kinds';
import type { WizardConfig } from '#shared/types/wizard-config';
import type { TextKey } from '../../../../locales/keys';
import { useHostTexts } from '../../../../locales/useHostTexts';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { Card } from '../../../ui/Card';
import { Switch } from '../../../ui/Switch';
import { useIsContentOffered } from '../../dashboard/settings/useIsContentOffered';

interface Service {
  /**
   * The intersection drops a name that is not a field of WizardConfig, so renaming a field there
   * makes the list below fail to compile.
   */
  readonly field: keyof WizardConfig &
    ('enableTunnelProvisioning' | 'autoBackupEnabled' | 'enableQuorlContent');
  readonly icon: ComponentType<{ readonly className?: string }>;
  readonly title: TextKey<'setup'>;
  readonly description: TextKey<'setup'>;
}

/** Optional services for a new server, which share the width. */
const SERVICES: readonly Service[] = [
  {
    field: 'enableTunnelProvisioning',
    icon: Wifi,
    title: 'setup.performance.tunnelConnection',
    description: 'setup.performance.tunnelConnectionDesc',
  },
  {
    field: 'autoBackupEnabled',
    icon: Archive,
    title: 'setup.performance.automatedBackups',
    description: 'setup.performance.automatedBackupsDesc',
  },
  {
    field: 'enableQuorlContent',
    icon: Store,
    title: 'setup.performance.quorlContent',
    description: 'setup.performance.quorlContentDesc',
  },
];

/** Whether the application's own content mod supports the new server. Otherwise the question is not shown. */
function useIsContentForNewServer(): boolean {
  const { config, updateConfig } = useServerConfigStore();
  const { serverType, selectedMinecraftVersion: version, enableQuorlContent } = config;
  // The answer is compared with true and with false separately. Anything else hides the question
  // but leaves the user's setting alone.
  const isOffered = useIsContentOffered({ serverType, version });
  // An undefined setting counts as well, so that an explicit false is stored. After that this is
  // false, and the effect does not write again.
  const isUnavailable = isOffered === false && enableQuorlContent !== false;
  useEffect(() => {
    if (isUnavailable) updateConfig({ enableQuorlContent: false });
  }, [isUnavailable, updateConfig]);
  // The row appears only after a definite yes.
  return isOffered === true;
}

/**
 * Calls the content hook even when the row ends up hidden, because the hook also switches the
 * setting off for a server that cannot have it.
 */
export function ConnectedServices() {
  const { t } = useTranslation('setup');
  const { failureText } = useHostTexts();
  const { config, updateConfig } = useServerConfigStore();
  const isContentOffered = useIsContentForNewServer();
  // Filters only the content service. The tunnel stays in the list, so that the user can read why
  // it is not available.
  const services = SERVICES.filter(({ field }) => field !== 'enableQuorlContent' || isContentOffered);
  /** Why a service is not available for the new server. */
  const obstacleTo = (field: Service['field']) =>
    field === 'enableTunnelProvisioning' && !canHaveTunnel(SERVER_KINDS[config.serverType])
      ? failureText({ code: 'tunnelNotForBedrockServer', values: {} })
      : undefined;
  // A switch is on only when its field is exactly true, so an undefined field shows as off.
  return (
    <section className="flex flex-col gap-2">
      <h2 className="font-medium">{t('setup.performance.connectedServices')}</h2>
      <Card className="flex divide-x max-sm:flex-col max-sm:divide-x-0 max-sm:divide-y">
        {services.map(({ field, icon: Icon, title, description }) => (
          <div key={field} className="flex flex-1 flex-col gap-0.5 px-4 py-3">
            <div className="flex items-center gap-2.5">
              <Icon aria-hidden className="size-4 text-muted" />
              <span className="min-w-0 flex-1 truncate font-medium">{t(title)}</span>
              {!obstacleTo(field) && (
                <Switch
                  label={t(title)}
                  checked={config[field] === true}
                  onCheckedChange={(isOn) => updateConfig({ [field]: isOn })}
                />
              )}
            </div>
            <p className="text-xs text-muted">{obstacleTo(field) ?? t(description)}</p>
          </div>
        ))}
      </Card>
    </section>
  );
}
