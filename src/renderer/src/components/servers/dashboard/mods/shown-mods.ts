import type { ContentSide } from '#shared/rules/content-fit';
import type { InstalledContent } from '#shared/rules/installed-content';
import { isSameMod } from './installing';

export interface ShownMod {
  readonly mod: InstalledContent;
  readonly isInstalling: boolean;
}

export const modSearchText = ({
  id,
  name,
  versionId,
  gameVersion,
  source,
  fileName,
}: InstalledContent): string =>
  [id, name, versionId, gameVersion, source, fileName].filter(Boolean).join(' ').toLowerCase();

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
