import { type HTMLAttributes, type ReactNode, useRef, useState } from 'react';
import type { ContentSide } from '#shared/rules/content-fit';
import { isFabricApiMod } from '#shared/rules/fabric-api';
import type { InstalledContent } from '#shared/rules/installed-content';
import { isGeyserPlugin } from '#shared/rules/paper-plugins';
import type { ServerRecord } from '#shared/types/server-record';
import { RemoveFileDialog } from './RemoveFileDialog';
import { removeMod } from './server-content';
import { cardKeyOf, type LeavingMod, type ModCard, type ShownMod, withLeaving } from './shown-mods';

/** So long a removed card keeps its place under a pointer that stays there. */
const HELD_MS = 3000;

/**
 * No search brings back the user's own files, nor those of a modpack. Geyser and Fabric API are fetched anew whenever they
 * are wanted.
 */
const isFromNoCatalogue = (mod: InstalledContent): boolean =>
  mod.source === 'custom' && !isGeyserPlugin({ ...mod, projectId: mod.id }) && !isFabricApiMod(mod);

export interface ModRemoval {
  /** What is shown, with what is being removed. */
  readonly cards: readonly ModCard[];
  readonly remove: (mod: InstalledContent) => void;
  /** For the place of each card. */
  readonly pointerOver: (
    mod: InstalledContent,
  ) => Pick<HTMLAttributes<HTMLElement>, 'onPointerEnter' | 'onPointerLeave'>;
  readonly question: ReactNode;
}

/**
 * Removes mods and plugins. The card of a removed one keeps its place until the pointer has left it: otherwise the next
 * card would slide under the pointer, and a second press would remove that one too.
 */
export function useModRemoval(
  server: ServerRecord,
  side: ContentSide,
  shown: readonly ShownMod[],
  /** The names of those that have come with a modpack. */
  packJars: readonly string[],
): ModRemoval {
  const [leaving, setLeaving] = useState<readonly (LeavingMod & { readonly list: string })[]>([]);
  const [asked, setAsked] = useState<InstalledContent>();
  const [isAsking, setIsAsking] = useState(false);
  const underPointer = useRef<string>(undefined);
  const removed = useRef(new Set<string>());
  const list = `${server.id} ${side}`;
  const cards = withLeaving(
    shown,
    leaving.filter((card) => card.list === list),
  );

  const release = (key: string) => {
    removed.current.delete(key);
    setLeaving((all) => all.filter(({ mod }) => cardKeyOf(mod) !== key));
  };
  /** Where the bin itself was pressed, a second press may follow. */
  const removeNow = async (mod: InstalledContent, keepsPlace: boolean) => {
    const key = cardKeyOf(mod);
    const index = cards.findIndex((card) => cardKeyOf(card.mod) === key);
    setLeaving((all) => [...all, { mod, index, list }]);
    const isRemoved = await removeMod(server, mod, side);
    if (!isRemoved || !keepsPlace || underPointer.current !== key) return release(key);
    removed.current.add(key);
    setTimeout(() => release(key), HELD_MS);
  };

  const question = asked && (
    <RemoveFileDialog
      mod={asked}
      isOfPack={packJars.includes(asked.fileName)}
      open={isAsking}
      onClose={() => setIsAsking(false)}
      onConfirm={() => {
        setIsAsking(false);
        void removeNow(asked, false);
      }}
    />
  );
  return {
    cards,
    question,
    remove(mod) {
      if (side === 'client' || !isFromNoCatalogue(mod)) return void removeNow(mod, true);
      setAsked(mod);
      setIsAsking(true);
    },
    pointerOver(mod) {
      const key = cardKeyOf(mod);
      return {
        onPointerEnter: () => {
          underPointer.current = key;
        },
        onPointerLeave: () => {
          if (underPointer.current === key) underPointer.current = undefined;
          if (removed.current.has(key)) release(key);
        },
      };
    },
  };
}
