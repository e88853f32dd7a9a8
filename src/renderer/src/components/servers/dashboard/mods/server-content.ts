/*
 * Carries out the tab's changes to a server's content through the host and reports them as toasts.
 * Additions to the server are wrapped in `whileInstalling`, so the list can show them before the
 * server record does. Refused answers are thrown, which sends them down the same path as rejected
 * calls. `contentOwnerOf` packs adding, removing and importing for one server and side into the
 * object that the search dialog works with.
 */
import { toast } from 'sonner';
import type { ContentSide } from '#shared/rules/content-fit';
import { contentOf, type InstalledContent } from '#shared/rules/installed-content';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ContentKey } from '#shared/types/contract/content/installed';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { failureText, toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { t } from '../../../../locales/i18n';
import type {
  AddedContent,
  Addition,
  ContentOwner,
  ContentPick,
} from '../../../content/search/content-owner';
import { withDependencies } from '../../../content/search/dependencies';
import { isJar } from '../../../content/search/jar-files';
import { whileInstalling } from './installing';
import { modsOfSide } from './shown-mods';

/* The tab's requests to the host. Each names its server, because the user may have opened another one meanwhile. */

const TEXTS = 'dashboard:mods.management';

/** Only Paper servers have plugins. */
export const isPaper = ({ serverType }: Pick<ServerRecord, 'serverType'>): boolean =>
  serverKindOf(serverType)?.content === 'plugins';

/**
 * Makes the list entry for content that is still being installed. The flags come after the spread,
 * so they win over the same properties in `mod`.
 */
const pendingMod = (mod: ContentKey & Pick<InstalledContent, 'name' | 'fileName'>): InstalledContent => ({
  ...mod,
  isModpack: false,
  isOnServer: true,
  isForPlayers: false,
  isEnabled: true,
});

/** Adds the user's own ".jar" files to the server. Throws if one of them is refused; then none is added. */
async function importFiles(server: ServerRecord, files: readonly File[]): Promise<void> {
  const filePaths = files.map((file) => host().files.getLocalPath(file));
  // One file without a local path stops the whole import before the host is asked or a toast
  // appears.
  if (!filePaths.every(Boolean)) throw new Error(t(`${TEXTS}.unableToResolvePath`));
  const count = filePaths.length;
  const mods = files.map(({ name: fileName }) => {
    // The name stands in for missing catalogue data and is also the id. The extension is cut in
    // any case, so "Map.JAR" becomes "Map", and only at the end, so "a.jar.jar" becomes "a.jar".
    const name = fileName.replace(/\.jar$/i, '');
    return pendingMod({ source: 'custom', id: name, name, fileName });
  });
  const id = toast.loading(t(`${TEXTS}.importingFiles`, { count }));
  try {
    const answer = await whileInstalling(server.id, mods, () =>
      host().importServerModFiles({ serverId: server.id, filePaths }),
    );
    if (!answer.success) throw answer;
    // Reusing the id turns the loading toast into the success message instead of adding a second
    // one.
    toast.success(t(`${TEXTS}.importSuccess`, { count }), { id });
  } catch (problem) {
    // Only removes the loading toast. The caller reports the problem, so it must be thrown again.
    toast.dismiss(id);
    throw problem;
  }
}

/** Adds files that the user has dropped on the tab, and tells the user about failures. */
export async function importDroppedFiles(server: ServerRecord, files: readonly File[]): Promise<void> {
  // One wrong file rejects the whole drop. With "a.jar" and "notes.txt", the message names
  // "notes.txt" and "a.jar" is not imported either.
  const rejected = files.filter((file) => !isJar(file)).map(({ name }) => name);
  if (rejected.length > 0) {
    toast.error(t(`${TEXTS}.onlyJarSupported`), {
      description: t(`${TEXTS}.rejectedFiles`, { files: rejected.join(', ') }),
    });
    return;
  }
  await importFiles(server, files).catch((problem) => toastFailure(t(`${TEXTS}.importFailed`), problem));
}

export async function switchMod(server: ServerRecord, mod: InstalledContent, enable: boolean): Promise<void> {
  try {
    const answer = await host().toggleServerModEnabled({
      serverId: server.id,
      fileName: mod.fileName,
      enable,
    });
    if (!answer.success) throw answer;
    toast.success(t(enable ? `${TEXTS}.toastEnabled` : `${TEXTS}.toastDisabled`), {
      description: t(`${TEXTS}.toastModStatusDescription`, {
        name: mod.name,
        status: t(enable ? `${TEXTS}.statusActive` : `${TEXTS}.statusDisabled`),
      }),
    });
  } catch (problem) {
    toastFailure(t(`${TEXTS}.failedToToggleToast`), problem);
  }
}

/**
 * Removes content from the server, or from the list of mods that players need. Resolves with true on success.
 */
export async function removeMod(server: ServerRecord, mod: ContentKey, side: ContentSide): Promise<boolean> {
  // Affects only the texts. On the players' side even a Paper server has mods.
  const isPlugin = side === 'server' && isPaper(server);
  try {
    const answer = await host().ipc.invoke(IPC_CHANNELS.REMOVE_SERVER_MOD_FILE, {
      serverId: server.id,
      mod: { source: mod.source, id: mod.id },
      side,
    });
    if (!answer.success) throw answer;
    // Removing from the players' list succeeds without a toast.
    if (side === 'server') toast.success(t(isPlugin ? `${TEXTS}.pluginRemoved` : `${TEXTS}.modRemoved`));
    return true;
  } catch (problem) {
    toastFailure(t(isPlugin ? `${TEXTS}.failedToRemovePlugin` : `${TEXTS}.failedToRemoveMod`), problem);
    return false;
  }
}

async function addMod(
  server: ServerRecord,
  side: ContentSide,
  pick: ContentPick,
  askForBrowser: (name: string) => Promise<boolean>,
): Promise<Addition | undefined> {
  const { project, file } = pick;
  // A CurseForge file without a download address has to be fetched in the browser, so the user is
  // asked first. The players' list needs no such step.
  const needsBrowser = side === 'server' && project.source === 'curseforge' && !file.url;
  // A refusal resolves with undefined before dependencies are looked up or anything is listed as
  // installing.
  if (needsBrowser && !(await askForBrowser(project.name))) return undefined;
  const work = async (): Promise<Addition> => {
    const { chosen, needed, missing, problem } = await withDependencies(pick);
    // The dependencies go into the same request, ahead of the chosen mod.
    const answer = await host().ipc.invoke(IPC_CHANNELS.INSTALL_SERVER_MOD, {
      serverId: server.id,
      mods: [...needed, chosen],
      side,
    });
    if (!answer.success) throw answer;
    // Warnings do not undo the installation, so they are shown while the addition still counts as
    // successful.
    for (const failure of answer.warnings) {
      toast.warning(project.name, { description: failureText({ failure }), duration: 12_000 });
    }
    return { missing, problem, method: needsBrowser ? 'browser' : 'direct' };
  };
  // Mods for players are not listed as being installed, since the pending entry describes a file
  // on the server.
  if (side === 'client') return work();
  const { source, id, name, slug, iconUrl, summary } = project;
  const mod = {
    ...pendingMod({ source, id, name, fileName: file.fileName }),
    slug,
    iconUrl,
    description: summary,
  };
  return whileInstalling(server.id, [mod], work);
}

/**
 * Also narrows the type for `added`. The user's own files have the source "custom" and are left
 * out there.
 */
const isFromCatalogue = (source: string): source is AddedContent['source'] =>
  source === 'modrinth' || source === 'curseforge';

/** A server's content in the form that the search needs. */
export function contentOwnerOf(server: ServerRecord, side: ContentSide): ContentOwner {
  const kind = serverKindOf(server.serverType);
  // For a Paper server, the server side gives plugins with the loader "paper". Its players' side
  // gives mods with the kind's loader, or "fabric" if it has none.
  const isPlugins = side === 'server' && isPaper(server);
  return {
    serverType: server.serverType ?? 'vanilla',
    content: isPlugins ? 'plugins' : 'mods',
    side,
    // Most players of servers without a mod loader use Fabric.
    loader: isPlugins ? 'paper' : (kind?.loader ?? 'fabric'),
    gameVersion: server.version,
    added: modsOfSide(contentOf(server), side).flatMap(({ source, id, versionId, slug, isModpack }) =>
      isFromCatalogue(source) && !isModpack ? { source, projectId: id, versionId, slug } : [],
    ),
    add: (pick, askForBrowser) => addMod(server, side, pick, askForBrowser),
    // The result is dropped, because `removeMod` has already told the user about a failure.
    remove: async ({ source, projectId }) => {
      await removeMod(server, { source, id: projectId }, side);
    },
    ...(side === 'server' && { addFiles: (files: readonly File[]) => importFiles(server, files) }),
  };
}
