import { toast } from 'sonner';
import { loadersFor } from '#shared/rules/catalogue-records';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { WizardConfigChange } from '#shared/types/wizard-config';
import { t } from '../../../../locales/i18n';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';

/**
 * Chooses a modpack or its loader. Removes mods that were added for an earlier modpack with another loader, and tells
 * the user.
 */
export function changePack(change: WizardConfigChange): void {
  const { updateConfig } = useServerConfigStore.getState();
  updateConfig(change);
  const { loaderType, additionalMods = [] } = useServerConfigStore.getState().config;
  if (!loaderType) return; // the user still has to name it
  const loaders = loadersFor(loaderType);
  const fitting = additionalMods.filter(({ loader }) => !loader || loaders.includes(loader));
  if (fitting.length === additionalMods.length) return;
  updateConfig({ additionalMods: fitting });
  toast.info(t('setup:modpack.modsCleared'), {
    description: t('setup:modpack.modsClearedDesc', { loader: SERVER_KINDS[loaderType].label }),
  });
}
