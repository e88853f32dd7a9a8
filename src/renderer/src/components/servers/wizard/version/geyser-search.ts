import { create } from 'zustand';
import { withGeyserMods, withoutGeyser } from '#shared/rules/geyser-compatibility';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../../lib/host';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';

interface GeyserSearch {
  /** The wizard's attempt that it belongs to. */
  readonly attempt: number;
  readonly done: Promise<void>;
}

/** The running search for the mods that let Bedrock players join the wizard's server. */
const useSearch = create<{ readonly search?: GeyserSearch }>()(() => ({}));

const currentSearch = (): GeyserSearch | undefined => {
  const { search } = useSearch.getState();
  return search?.attempt === useServerConfigStore.getState().attempt ? search : undefined;
};

export function useIsSearchingGeyser(): boolean {
  const attempt = useServerConfigStore((state) => state.attempt);
  return useSearch(({ search }) => search?.attempt === attempt);
}

/** Receives the reason of a failed search; undefined if there are no mods for the version. */
type TellFailure = (reason?: unknown) => void;

/** Mods support one game version and loader each, so another choice needs another search. */
async function search(attempt: number, tellFailure: TellFailure): Promise<void> {
  for (;;) {
    const { serverType: loader, selectedMinecraftVersion: mcVersion } =
      useServerConfigStore.getState().config;
    if (!mcVersion) return;
    const request = { loader, mcVersion };
    const answer = await host()
      .ipc.invoke(IPC_CHANNELS.RESOLVE_MODRINTH_GEYSER_MODS, request)
      .catch((reason: unknown) => ({ success: false as const, reason }));
    const { config, updateConfig, attempt: now } = useServerConfigStore.getState();
    if (now !== attempt) return;
    if (config.selectedMinecraftVersion !== mcVersion || config.serverType !== loader) continue;
    if (answer.success && answer.mods.length > 0) return updateConfig(withGeyserMods(config, answer.mods));
    updateConfig(withoutGeyser(config));
    return answer.success ? tellFailure() : tellFailure('reason' in answer ? answer.reason : answer);
  }
}

/** Finds the mods for Bedrock players and adds them to the wizard's server. */
export function addGeyserMods(tellFailure: TellFailure): void {
  if (currentSearch()) return;
  const { attempt } = useServerConfigStore.getState();
  const begun: GeyserSearch = { attempt, done: search(attempt, tellFailure) };
  useSearch.setState({ search: begun });
  void begun.done.finally(() => {
    if (useSearch.getState().search === begun) useSearch.setState({ search: undefined });
  });
}

/** Resolves when the search has ended. Otherwise the server would be created without Geyser. */
export const waitForGeyser = async (): Promise<void> => currentSearch()?.done;
