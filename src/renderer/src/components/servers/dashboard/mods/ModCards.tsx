/*
 * Draws the installed mods of one side, server or client, as a grid of cards. The cards come from
 * the removal object, which also supplies the remove action and the props for each card's place.
 * useIncrementalRows decides which of them are drawn. The side and the kind of mod then determine
 * what a card offers: a switch, a locked switch or a locked removal. Placeholders fill the grid
 * while there are no cards.
 */
import type { ContentSide } from '#shared/rules/content-fit';
import { cannotBeDisabled, type InstalledContent } from '#shared/rules/installed-content';
import type { ServerRecord } from '#shared/types/server-record';
import { useIncrementalRows } from '../../../../hooks/useIncrementalRows';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { InstalledModCard } from '../../../content/search/InstalledModCard';
import { ProjectCardPlaceholder } from '../../../ui/ProjectCard';
import { BlockPicture } from '../../../ui/pictures/BlockPicture';
import { GEYSER } from './quick-setup-pictures';
import type { ModRemoval } from './useModRemoval';

/** The number of placeholders while the mods load. */
const INSTALLED_MOD_GHOST_COUNT = 6;

interface Props {
  readonly server: ServerRecord;
  /**
   * On the client side a card gets no switch and counts as enabled, even if the mod is disabled on
   * the server. Modpacks cannot be removed on the server side, and on the client side only if they
   * are also on the server.
   */
  readonly side: ContentSide;
  /** Without any cards, the list is still loading. */
  readonly removal: ModRemoval;
  /**
   * Reached only from cards on the server side that are not modpacks, as the others are given no
   * switch.
   */
  readonly onToggle: (mod: InstalledContent, enable: boolean) => void;
}

export function ModCards({ server, side, removal, onToggle }: Props) {
  const { t } = useTranslation('dashboard');
  const { cards, remove, placeOf } = removal;
  // The placeholders below depend on cards, not on drawn, so a list that is only partly drawn does
  // not look as if it were loading.
  const { drawn, end } = useIncrementalRows(cards);
  return (
    <ul className="grid gap-3 p-4 pt-3 @min-[600px]:grid-cols-2">
      {drawn.map((card) => {
        const { mod, isInstalling } = card.row;
        // Either mark is enough. The card then stays in its place, faded, and inert keeps its
        // buttons from being used a second time during the removal.
        const isLeaving = card.row.isLeaving || card.isGone;
        return (
          <li key={card.key} className="min-w-0" aria-busy={isLeaving} {...placeOf(card)}>
            <div inert={isLeaving} className={cx('h-full transition-opacity', isLeaving && 'opacity-40')}>
              <InstalledModCard
                name={mod.name}
                iconUrl={mod.iconUrl}
                picture={/^geyser-spigot\.jar$/i.test(mod.fileName) && <BlockPicture {...GEYSER} />}
                description={mod.description}
                fileName={mod.fileName}
                // The intended version of a user's own jar is unknown.
                {...(mod.source !== 'custom' && {
                  mcVersion: mod.gameVersion,
                  supportedMcVersions: mod.supportedVersions,
                  loaders: mod.loader ? [mod.loader] : [],
                  serverVersion: server.version,
                })}
                source={mod.source}
                versionNumber={mod.versionNumber}
                isModpack={mod.isModpack}
                alsoOnServer={side === 'client' && mod.isOnServer && mod.isEnabled}
                installing={isInstalling}
                enabled={side === 'client' || mod.isEnabled}
                {...(side === 'server' &&
                  !mod.isModpack && { onToggleEnabled: (enable) => onToggle(mod, enable) })}
                toggleLocked={
                  cannotBeDisabled(server, mod)
                    ? t('dashboard.mods.management.fabricApiCannotBeDisabled')
                    : undefined
                }
                onRemove={() => remove(mod)}
                // Removing a modpack's entry would leave its mods in place.
                removeLocked={
                  mod.isModpack && (side === 'server' || !mod.isOnServer)
                    ? t(`dashboard.mods.management.${side}ModpacksManualTooltip`)
                    : undefined
                }
              />
            </div>
          </li>
        );
      })}
      {end}
      {cards.length === 0 &&
        Array.from({ length: INSTALLED_MOD_GHOST_COUNT }, (_, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the placeholders are identical.
          <li key={index}>
            <ProjectCardPlaceholder />
          </li>
        ))}
    </ul>
  );
}
