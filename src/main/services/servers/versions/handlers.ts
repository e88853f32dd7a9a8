/*
 * Registers the IPC handlers that answer requests for loader, Paper and Geyser data. Each handler
 * asks its source through one wrapper, which turns a thrown error into a failure result. Loader
 * and Paper lists go through the given `KnownLists`, so a saved list can stand in for an
 * unreachable service, while Geyser and Modrinth are asked anew each time.
 */
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { PlainResult } from '#shared/types/result';
import { handle } from '../../../channels';
import { fetchGeyserCompatibility, findGeyserMods } from './geyser';
import type { KnownLists } from './known-lists';
import { LOADER_VERSION_LISTS } from './loaders';
import { PaperVersions } from './paper';

/** The answer of a service, or a failure for the user. */
async function answerFromService<Data extends object>(
  service: string,
  ask: () => Promise<Data>,
): Promise<PlainResult<Data>> {
  try {
    // The `await` must stay inside the `try`, or a rejection would bypass the failure result.
    return { success: true, ...(await ask()) };
  } catch (error) {
    console.warn(`[Versions] ${service} did not provide its list:`, messageOf(error));
    const failure = knownFailureOf(error) ?? { code: 'serviceSilent', values: { service } };
    return { success: false, error: messageOf(error), failure };
  }
}

const LABELS = { FABRIC: 'Fabric', QUILT: 'Quilt', FORGE: 'Forge', NEOFORGE: 'NeoForge' } as const;

export function registerVersionLists(lists: KnownLists): void {
  for (const [request, fetch] of Object.entries(LOADER_VERSION_LISTS)) {
    const key = request as keyof typeof LOADER_VERSION_LISTS;
    // `GET_NEOFORGE_LOADER_VERSIONS` splits to `NEOFORGE`, which gives `NeoForge`. A list for a
    // new loader also needs a label, or its messages would name `undefined`.
    const service = LABELS[key.split('_')[1] as keyof typeof LABELS];
    handle(IPC_CHANNELS[key], () =>
      answerFromService(service, async () => ({ data: await lists.get(key, fetch) })),
    );
  }

  // Shares `lists`, so builds loaded while finding the newest stable version can also answer
  // `GET_PAPER_BUILDS`.
  const paper = new PaperVersions(lists);
  handle(IPC_CHANNELS.GET_PAPER_VERSIONS, () =>
    answerFromService('Paper', async () => {
      const versions = await paper.versions();
      return { versions, newestStable: await paper.newestStable(versions) };
    }),
  );
  handle(IPC_CHANNELS.GET_PAPER_BUILDS, (_event, version) =>
    answerFromService('Paper', async () => ({ builds: await paper.builds(version) })),
  );
  handle(IPC_CHANNELS.GET_GEYSER_COMPATIBILITY, () =>
    answerFromService('Geyser', async () => ({ data: await fetchGeyserCompatibility() })),
  );
  handle(IPC_CHANNELS.RESOLVE_MODRINTH_GEYSER_MODS, (_event, { loader, mcVersion }) =>
    answerFromService('Modrinth', async () => ({ mods: await findGeyserMods(loader, mcVersion) })),
  );
}
