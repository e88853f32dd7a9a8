/*
 * Shows a one-line status with the name of the chosen modpack and a button that removes it, or
 * nothing while no pack is chosen.
 */
import { CircleCheck, X } from 'lucide-react';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { IconButton } from '../../../ui/IconButton';
import { removingPack } from './choosing-pack';

/** Names the chosen modpack, whatever the search currently shows. */
export function ChosenPackNote() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  // A catalogue pack is known by its project id and a pack from this computer by its path, so
  // either one is enough.
  if (!config.modpackProjectId && !config.modpackPath) return null;
  // A pack without a name adds empty text here, not the word "undefined".
  const text = `${config.modpackName ?? ''}${t('setup.modpack.readyToInstall')}`;
  return (
    <div role="status" className="flex min-w-0 items-center justify-end gap-2">
      <CircleCheck aria-hidden className="size-4 shrink-0 text-accent" />
      <strong className="shrink-0 font-semibold">{t('setup.modpack.modpackSelected')}</strong>
      <span title={text} className="truncate text-muted">
        {text}
      </span>
      <IconButton label={t('setup.modpack.removeModpackAria')} onClick={() => updateConfig(removingPack())}>
        <X aria-hidden />
      </IconButton>
    </div>
  );
}
