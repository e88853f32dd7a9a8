import { useState } from 'react';
import type { ContentSide } from '#shared/rules/content-fit';
import { cannotBeDisabled, type InstalledContent } from '#shared/rules/installed-content';
import type { ServerRecord } from '#shared/types/server-record';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { InstalledModCard } from '../../../content/search/InstalledModCard';
import { ProjectCardPlaceholder } from '../../../ui/ProjectCard';
import { ModBackupWarningDialog, type PendingSwitch } from './ModBackupWarningDialog';
import { removeMod, switchMod } from './server-content';
import type { ShownMod } from './shown-mods';

const INSTALLED_MOD_GHOST_COUNT = 6;

interface Props {
  readonly server: ServerRecord;
  readonly side: ContentSide;
  /** None while they are on their way. */
  readonly shown: readonly ShownMod[];
}

export function ModCards({ server, side, shown }: Props) {
  const { t } = useTranslation('dashboard');
  const [pending, setPending] = useState<PendingSwitch>();
  const [isAsking, setIsAsking] = useState(false);

  const toggle = async (mod: InstalledContent, enable: boolean) => {
    const { fileName } = mod;
    const action = enable ? 'enable' : 'disable';
    const advice = await host()
      .checkCanSkipModBackup({ serverId: server.id, fileName, action })
      .catch(() => undefined);
    if (advice?.success && advice.canSkip) return switchMod(server, mod, enable);
    setPending({ mod, enable });
    setIsAsking(true);
  };

  return (
    <>
      <ul className="grid gap-3 p-4 pt-3 @min-[600px]:grid-cols-2">
        {shown.map(({ mod, isInstalling }) => (
          <li key={`${mod.source} ${mod.id} ${mod.versionId}`} className="min-w-0">
            <InstalledModCard
              name={mod.name}
              iconUrl={mod.iconUrl}
              description={mod.description}
              fileName={mod.fileName}
              mcVersion={mod.gameVersion}
              supportedMcVersions={mod.supportedVersions}
              loaders={mod.loader ? [mod.loader] : []}
              source={mod.source}
              versionNumber={mod.versionNumber}
              isModpack={mod.isModpack}
              alsoOnServer={side === 'client' && mod.isOnServer}
              installing={isInstalling}
              enabled={side === 'client' || mod.isEnabled}
              {...(side === 'server' &&
                !mod.isModpack && { onToggleEnabled: (enable) => void toggle(mod, enable) })}
              toggleLocked={
                cannotBeDisabled(server, mod)
                  ? t('dashboard.mods.management.fabricApiCannotBeDisabled')
                  : undefined
              }
              // The mods of a pack are many, and stay when its entry goes.
              onRemove={
                mod.isModpack && (side === 'server' || !mod.isOnServer)
                  ? undefined
                  : () => void removeMod(server, mod, side)
              }
            />
          </li>
        ))}
        {shown.length === 0 &&
          Array.from({ length: INSTALLED_MOD_GHOST_COUNT }, (_, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they are all the same.
            <li key={index}>
              <ProjectCardPlaceholder />
            </li>
          ))}
      </ul>
      {pending && (
        <ModBackupWarningDialog
          server={server}
          pending={pending}
          open={isAsking}
          onClose={() => setIsAsking(false)}
          onProceed={() => switchMod(server, pending.mod, pending.enable)}
        />
      )}
    </>
  );
}
