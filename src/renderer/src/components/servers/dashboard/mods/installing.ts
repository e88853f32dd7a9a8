import { create } from 'zustand';
import type { InstalledContent } from '#shared/rules/installed-content';

interface State {
  readonly activeInstallingModsByServer: ReadonlyMap<string, readonly InstalledContent[]>;
}

/** What is on its way to each server. It outlives the tab that asked for it. */
const useInstalling = create<State>()(() => ({ activeInstallingModsByServer: new Map() }));

const NONE: readonly InstalledContent[] = [];

export const useInstallingMods = (serverId: string): readonly InstalledContent[] =>
  useInstalling((state) => state.activeInstallingModsByServer.get(serverId) ?? NONE);

const change = (serverId: string, next: (all: readonly InstalledContent[]) => readonly InstalledContent[]) =>
  useInstalling.setState(({ activeInstallingModsByServer: before }) => {
    const after = new Map(before).set(serverId, next(before.get(serverId) ?? NONE));
    if (after.get(serverId)?.length === 0) after.delete(serverId);
    return { activeInstallingModsByServer: after };
  });

/** Keeps something in sight until the work on it has ended, whatever the end. */
export async function whileInstalling<Value>(
  serverId: string,
  mods: readonly InstalledContent[],
  work: () => Promise<Value>,
): Promise<Value> {
  change(serverId, (all) => [...all, ...mods]);
  try {
    return await work();
  } finally {
    change(serverId, (all) => all.filter((mod) => !mods.includes(mod)));
  }
}

const isSameText = (one = '', other = ''): boolean => one !== '' && one.toLowerCase() === other.toLowerCase();

/** Whether a listed mod is the one that is on its way, perhaps in another version or from the other catalogue. */
export const isSameMod = (one: InstalledContent, other: InstalledContent): boolean =>
  isSameText(one.id, other.id) ||
  isSameText(one.name, other.name) ||
  isSameText(one.fileName, other.fileName) ||
  isSameText(one.slug, other.slug);
