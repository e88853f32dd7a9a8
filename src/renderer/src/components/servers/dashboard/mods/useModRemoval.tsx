import { type ReactNode, useState } from 'react';
import type { ContentSide } from '#shared/rules/content-fit';
import { isFabricApiMod } from '#shared/rules/fabric-api';
import type { InstalledContent } from '#shared/rules/installed-content';
import { isGeyserPlugin } from '#shared/rules/paper-plugins';
import type { ServerRecord } from '#shared/types/server-record';
import { type ShownRow, useKeepRemovedRows } from '../../../../hooks/useKeepRemovedRows';
import { RemoveFileDialog } from './RemoveFileDialog';
import { removeMod } from './server-content';
import { cardKeyOf, type ModCard, type RemovedMod, type ShownMod, withRemovedMods } from './shown-mods';

/**
 * The user's own files and those of a modpack cannot be found by a search. Geyser and Fabric API are
 * exceptions: they are downloaded again when needed.
 */
const isNotInCatalogues = (mod: InstalledContent): boolean =>
  mod.source === 'custom' && !isGeyserPlugin({ ...mod, projectId: mod.id }) && !isFabricApiMod(mod);

export interface ModRemoval {
  /** The cards, including those being removed or just removed. */
  readonly cards: readonly ShownRow<ModCard>[];
  readonly remove: (mod: InstalledContent) => void;
  readonly placeOf: ReturnType<typeof useKeepRemovedRows<ModCard>>['placeOf'];
  readonly question: ReactNode;
}

/** Removes mods and plugins. Their cards stay until the removal has finished. */
export function useModRemoval(
  server: ServerRecord,
  side: ContentSide,
  shown: readonly ShownMod[],
  /** The file names of the jars that belong to a modpack. */
  packJars: readonly string[],
): ModRemoval {
  const [leaving, setLeaving] = useState<readonly (RemovedMod & { readonly list: string })[]>([]);
  const [asked, setAsked] = useState<InstalledContent>();
  const [isAsking, setIsAsking] = useState(false);
  const list = `${server.id} ${side}`;
  const cards = withRemovedMods(
    shown,
    leaving.filter((card) => card.list === list),
  );

  const { shown: held, placeOf } = useKeepRemovedRows(cards, ({ mod }) => cardKeyOf(mod), list);

  const removeNow = async (mod: InstalledContent) => {
    const key = cardKeyOf(mod);
    const index = cards.findIndex((card) => cardKeyOf(card.mod) === key);
    setLeaving((all) => [...all, { mod, index, list }]);
    await removeMod(server, mod, side);
    setLeaving((all) => all.filter((card) => cardKeyOf(card.mod) !== key));
  };

  const question = asked && (
    <RemoveFileDialog
      mod={asked}
      isOfPack={packJars.includes(asked.fileName)}
      open={isAsking}
      onClose={() => setIsAsking(false)}
      onConfirm={() => {
        setIsAsking(false);
        void removeNow(asked);
      }}
    />
  );
  return {
    cards: held,
    placeOf,
    question,
    remove(mod) {
      if (side === 'client' || !isNotInCatalogues(mod)) return void removeNow(mod);
      setAsked(mod);
      setIsAsking(true);
    },
  };
}
