import type { ContentSide } from '#shared/rules/content-fit';
import { cannotBeDisabled, type InstalledContent } from '#shared/rules/installed-content';
import type { ServerRecord } from '#shared/types/server-record';
import { useTranslation } from '../../../../locales/useTranslation';
import { InstalledModCard } from '../../../content/search/InstalledModCard';
import { ProjectCardPlaceholder } from '../../../ui/ProjectCard';
import { removeMod } from './server-content';
import type { ShownMod } from './shown-mods';

const INSTALLED_MOD_GHOST_COUNT = 6;

interface Props {
  readonly server: ServerRecord;
  readonly side: ContentSide;
  /** None while they are on their way. */
  readonly shown: readonly ShownMod[];
  readonly onToggle: (mod: InstalledContent, enable: boolean) => void;
}

export function ModCards({ server, side, shown, onToggle }: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <ul className="grid gap-3 p-4 pt-3 @min-[600px]:grid-cols-2">
      {shown.map(({ mod, isInstalling }) => (
        <li key={`${mod.source} ${mod.id} ${mod.versionId}`} className="min-w-0">
          <InstalledModCard
            name={mod.name}
            iconUrl={mod.iconUrl}
            description={mod.description}
            fileName={mod.fileName}
            // Of a jar that the user has put there, nobody knows what it was made for.
            {...(mod.source !== 'custom' && {
              mcVersion: mod.gameVersion,
              supportedMcVersions: mod.supportedVersions,
              loaders: mod.loader ? [mod.loader] : [],
              serverVersion: server.version,
            })}
            source={mod.source}
            versionNumber={mod.versionNumber}
            isModpack={mod.isModpack}
            alsoOnServer={side === 'client' && mod.isOnServer}
            installing={isInstalling}
            enabled={side === 'client' || mod.isEnabled}
            {...(side === 'server' &&
              !mod.isModpack && { onToggleEnabled: (enable) => onToggle(mod, enable) })}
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
  );
}
