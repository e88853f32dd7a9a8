/*
 * Lets the user pick the tunnel region for the server that is being set up. A choice goes straight
 * into the wizard configuration. Which entry is marked depends on that choice, the user's
 * preference and the account data in the tunnels store; the account data is requested once on
 * mount, and a failure is ignored.
 */
import { useEffect, useId } from 'react';
import { isPlayitCreationRegion } from '#shared/rules/tunnel-regions';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useTunnelsStore } from '../../../../stores/useTunnelsStore';
import { useUserPreferencesSelector } from '../../../../stores/useUserPreferencesGlobalStore';
import { PlayitRegionChoices } from '../../../network/regions/PlayitRegionChoices';
import { fetchAgentData } from '../../../network/tunnel-requests';
import { Card } from '../../../ui/Card';
import { ScrollArea } from '../../../ui/ScrollArea';

/** The tunnel region for the new server. By default, it is the region from the settings. */
export function TunnelRegion() {
  const { t } = useTranslation('common');
  const id = useId();
  const { config, updateConfig } = useServerConfigStore();
  const usual = useUserPreferencesSelector(({ defaultPlayitRegion }) => defaultPlayitRegion);
  // The strict comparison treats a plan that is not known yet like one without premium, so
  // 'global' is marked until the store says otherwise.
  const hasRegions = useTunnelsStore(({ meta }) => meta.hasPremium === true);
  // The preference is only a fallback for the display. It is not copied into the configuration, so
  // `tunnelRegion` stays unset until the user picks an entry.
  const region = config.tunnelRegion ?? usual;
  // The account's plan decides about regions and free tunnels.
  useEffect(() => void fetchAgentData().catch(() => {}), []);
  return (
    <Card className="flex flex-col overflow-hidden pt-4">
      <h2 id={id} className="px-4 font-medium">
        {t('playitRegion.label')}
      </h2>
      <p className="px-4 pb-2 text-xs text-muted">{t('playitRegion.chooseHint')}</p>
      <ScrollArea fade className="h-[calc(100cqh-18.5rem)] max-h-56 min-h-28">
        <div className="px-1.5 pt-1 pb-3">
          <PlayitRegionChoices
            value={hasRegions && isPlayitCreationRegion(region) ? region : 'global'}
            onChange={(tunnelRegion) => updateConfig({ tunnelRegion })}
          />
        </div>
      </ScrollArea>
    </Card>
  );
}
