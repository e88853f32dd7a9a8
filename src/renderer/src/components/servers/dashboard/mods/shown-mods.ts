import type { ContentSide } from '#shared/rules/content-fit';
import type { InstalledContent } from '#shared/rules/installed-content';
import { isSameMod } from './installing';

export interface ShownMod {
  readonly mod: InstalledContent;
  readonly isInstalling: boolean;
}

/** A mod that is being removed, and its position among the cards. */
export interface RemovedMod {
  readonly mod: InstalledContent;
  readonly index: number;
}

export interface ModCard extends ShownMod {
  readonly isLeaving: boolean;
}

export const cardKeyOf = ({ source, id, versionId }: InstalledContent): string =>
  `${source} ${id} ${versionId}`;

/** Adds the mods that are being removed at their old positions. */
export function withRemovedMods(
  shown: readonly ShownMod[],
  leaving: readonly RemovedMod[],
): readonly ModCard[] {
  const keys = new Set(leaving.map(({ mod }) => cardKeyOf(mod)));
  const cards = shown.map((card) => ({ ...card, isLeaving: keys.has(cardKeyOf(card.mod)) }));
  const present = new Set(cards.map(({ mod }) => cardKeyOf(mod)));
  for (const { mod, index } of leaving.toSorted((one, other) => one.index - other.index)) {
    if (!present.has(cardKeyOf(mod))) cards.splice(index, 0, { mod, isInstalling: false, isLeaving: true });
  }
  return cards;
}

const modSearchText = ({ id, name, modVersion, gameVersion, source, fileName }: InstalledContent): string =>
  [id, name, modVersion, gameVersion, source, fileName].filter(Boolean).join(' ').toLowerCase();

/** The content of the server, or the mods that its players need. */
export const modsOfSide = (
  all: readonly InstalledContent[],
  side: ContentSide,
): readonly InstalledContent[] =>
  all.filter((mod) => (side === 'server' ? mod.isOnServer : mod.isForPlayers));

/** The cards of a list: running installations first, unless they replace a listed mod. */
export function shownMods(
  mods: readonly InstalledContent[],
  side: ContentSide,
  query: string,
  installing: readonly InstalledContent[],
): readonly ShownMod[] {
  const searchText = query.trim().toLowerCase();
  const matchingMods = mods.filter((mod) => modSearchText(mod).includes(searchText));
  if (side === 'client') {
    // Mods that only players need come first.
    const own = matchingMods.filter(({ isOnServer }) => !isOnServer);
    return [...own, ...matchingMods.filter(({ isOnServer }) => isOnServer)].map((mod) => ({
      mod,
      isInstalling: false,
    }));
  }
  const isListed = (one: InstalledContent) => mods.some((mod) => isSameMod(mod, one));
  return [
    ...installing.filter((one) => !isListed(one)).map((mod) => ({ mod, isInstalling: true })),
    ...matchingMods.map((mod) => ({ mod, isInstalling: installing.some((one) => isSameMod(mod, one)) })),
  ];
}
