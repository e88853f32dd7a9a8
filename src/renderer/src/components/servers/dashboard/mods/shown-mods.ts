import type { ContentSide } from '#shared/rules/content-fit';
import type { InstalledContent } from '#shared/rules/installed-content';
import { isSameMod } from './installing';

export interface ShownMod {
  readonly mod: InstalledContent;
  readonly isInstalling: boolean;
}

/** A mod that is being removed, and its place among the cards. */
export interface LeavingMod {
  readonly mod: InstalledContent;
  readonly index: number;
}

export interface ModCard extends ShownMod {
  readonly isLeaving: boolean;
}

export const cardKeyOf = ({ source, id, versionId }: InstalledContent): string =>
  `${source} ${id} ${versionId}`;

/** The cards, with those that are leaving still in their places. */
export function withLeaving(shown: readonly ShownMod[], leaving: readonly LeavingMod[]): readonly ModCard[] {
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

/** What the server has, or what its players need. */
export const modsOfSide = (
  all: readonly InstalledContent[],
  side: ContentSide,
): readonly InstalledContent[] =>
  all.filter((mod) => (side === 'server' ? mod.isOnServer : mod.isForPlayers));

/** The cards of a list: what is on its way comes first, unless its card is there already. */
export function shownMods(
  mods: readonly InstalledContent[],
  side: ContentSide,
  query: string,
  installing: readonly InstalledContent[],
): readonly ShownMod[] {
  const wanted = query.trim().toLowerCase();
  const found = mods.filter((mod) => modSearchText(mod).includes(wanted));
  if (side === 'client') {
    // What only they need is seen first.
    const own = found.filter(({ isOnServer }) => !isOnServer);
    return [...own, ...found.filter(({ isOnServer }) => isOnServer)].map((mod) => ({
      mod,
      isInstalling: false,
    }));
  }
  const isListed = (one: InstalledContent) => mods.some((mod) => isSameMod(mod, one));
  return [
    ...installing.filter((one) => !isListed(one)).map((mod) => ({ mod, isInstalling: true })),
    ...found.map((mod) => ({ mod, isInstalling: installing.some((one) => isSameMod(mod, one)) })),
  ];
}
