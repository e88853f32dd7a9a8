import { create } from 'zustand';
import type { InstalledContent } from '#shared/rules/installed-content';

interface State {
  readonly activeInstallingModsByServer: ReadonlyMap<string, readonly InstalledContent[]>;
}

/** The running installations of each server. They continue when the user leaves the tab. */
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

/** Lists the content as being installed until the work ends or fails. */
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

/** Whether both are the same mod, possibly in another version or from another catalogue. */
export const isSameMod = (one: InstalledContent, other: InstalledContent): boolean =>
  isSameText(one.id, other.id) ||
  isSameText(one.name, other.name) ||
  isSameText(one.fileName, other.fileName) ||
  isSameText(one.slug, other.slug);
