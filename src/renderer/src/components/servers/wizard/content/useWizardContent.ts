/*
 * Gives the content search what it needs to know about the server being planned, and turns its
 * calls back into changes of the wizard's store. A pick is first resolved to a chosen file with
 * its dependencies. Modrinth files are only recorded in the configuration, while files from the
 * other catalogue are first downloaded by the host and then recorded under the names it reports.
 * Because a download can take long, the code reads the store again after waiting instead of
 * relying on the configuration that was current at the start.
 */
import { toast } from 'sonner';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { CustomJarFile } from '#shared/types/wizard-config';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useVersionSelectorStore } from '../../../../stores/useVersionSelectorStore';
import type { Addition, ContentOwner, ContentPick } from '../../../content/search/content-owner';
import { type ContentToAdd, withDependencies } from '../../../content/search/dependencies';
import { isJar, newJars } from '../../../content/search/jar-files';
import { versionOfWorld } from '../version/version-conflict';
import { trackAddition, withDownloadPage } from './running-additions';
import {
  addedTo,
  addingContent,
  missingDependencies,
  proposedGameVersion,
  removingChoice,
  wizardSearchLoader,
} from './wizard-content';

/**
 * Downloads a file before the server's folder exists; the host keeps it until then. Undefined if the user
 * cancels.
 */
async function fetchForLater(
  content: ContentToAdd,
  isPlugin: boolean,
  askForBrowser: (name: string) => Promise<boolean>,
): Promise<{ readonly content: ContentToAdd; readonly method: 'direct' | 'browser' } | undefined> {
  const { name, slug, gameVersion, loader, projectId, versionId, fileName, url } = content;
  // The answer has three outcomes: a finished download, a request to continue in the browser, or a
  // failure. The ids are text in the search but numbers for the host, hence the conversions.
  const answer = await host().openCurseforgeDownload({
    slug,
    modName: name,
    context: 'cache',
    mcVersion: gameVersion,
    loader,
    projectId: Number(projectId),
    projectType: isPlugin ? 'bukkit_plugin' : 'mod',
    latestFiles: [{ id: Number(versionId), fileName, downloadUrl: url ?? null }],
  });
  // The host's file name replaces the catalogue's, so that the configuration names the file that
  // was really saved.
  if (answer.success) return { content: { ...content, fileName: answer.fileName }, method: answer.method };
  // A failure is thrown as the host gave it, not wrapped in an Error. The caller can therefore
  // receive a plain answer object in its catch.
  if (!('needsManualBrowser' in answer)) throw answer;
  if (!(await askForBrowser(name))) return undefined;
  const saved = await withDownloadPage(name, () =>
    host().openCurseforgeDownloadBrowser(answer.browserParams),
  );
  if (saved.success) return { content: { ...content, fileName: saved.fileName }, method: 'browser' };
  // An answer with neither success nor an error counts as cancelled, like a refusal to open the
  // browser.
  if ('error' in saved) throw saved;
  return undefined;
}

async function add(
  pick: ContentPick,
  askForBrowser: (name: string) => Promise<boolean>,
): Promise<Addition | undefined> {
  // Taken before the first wait, so that write can later tell whether the wizard still plans the
  // same server.
  const { attempt, config } = useServerConfigStore.getState();
  const isPlugin = SERVER_KINDS[config.serverType].content === 'plugins';
  const { chosen, needed, missing, problem } = await withDependencies(pick);
  const outcome = { missing, problem };

  /** Returns false when the user has meanwhile started to plan another server. */
  const write = (content: ContentToAdd, others: readonly ContentToAdd[]): boolean => {
    const now = useServerConfigStore.getState();
    if (now.attempt !== attempt) return false;
    // Builds on the configuration of this moment, not on the one read at the start: content that
    // was added or removed during a download is kept that way. This can still throw if a file name
    // has been taken in the meantime.
    now.updateConfig(addingContent(now.config, content, others));
    return true;
  };
  // Nothing is downloaded here, so the result carries no method.
  if (chosen.source === 'modrinth') return write(chosen, needed) ? outcome : undefined;

  addingContent(useServerConfigStore.getState().config, chosen, needed); // throws before anything is downloaded
  // The chosen file comes first: if the user cancels it, no dependency is downloaded and the
  // configuration stays as it was.
  const main = await fetchForLater(chosen, isPlugin, askForBrowser);
  if (!main) return undefined;
  const others: ContentToAdd[] = [];
  const notFetched: ContentToAdd[] = [];
  // The list is computed once, after the main download, so dependencies that were added during
  // that wait are skipped.
  for (const content of missingDependencies(useServerConfigStore.getState().config, needed)) {
    // A dependency that fails or is cancelled does not stop the rest. It ends up in notFetched and
    // is reported as missing, while the chosen file is still added. With two dependencies of which
    // one fails, the configuration gains two files and the result names one more missing item.
    const fetched = await fetchForLater(content, isPlugin, askForBrowser).catch(() => undefined);
    if (fetched) others.push(fetched.content);
    else notFetched.push(content);
  }
  if (!write(main.content, others)) return undefined;
  return { problem, method: main.method, missing: [...missing, ...notFetched] };
}

/** The content of the wizard's server in the form that the search needs. */
export function useWizardContent(): ContentOwner {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const versionByHand = useVersionSelectorStore((state) => state.versionByHand);
  // Server kinds without content of their own are searched as if they took mods.
  const content = SERVER_KINDS[config.serverType].content ?? 'mods';
  return {
    serverType: config.serverType,
    content,
    side: 'server',
    loader: wizardSearchLoader(config),
    gameVersion: versionOfWorld(config) ?? proposedGameVersion(config, versionByHand),
    isVersionOpen: true,
    added: addedTo(config),
    add: (pick, askForBrowser) => trackAddition(pick.project, add(pick, askForBrowser)),
    // Reads the store at the time of the click, because the configuration from the render may be
    // older than an addition that has finished since.
    remove: (entry) => updateConfig(removingChoice(useServerConfigStore.getState().config, entry)),
    addFiles: (files) => {
      const { customJarFiles = [] } = useServerConfigStore.getState().config;
      const listed = customJarFiles.map(({ filePath }) => filePath);
      const jars = newJars(files, listed);
      // Files without a local path are dropped one by one, so the others in the same selection are
      // still added.
      const added = jars.flatMap((file): CustomJarFile[] => {
        const filePath = host().files.getLocalPath(file);
        return filePath ? [{ name: file.name, filePath }] : [];
      });
      // The message depends on how far the files got: new jars without a path, jars that were all
      // listed already, or no jar at all. A single text file, for example, leads to the last
      // message.
      if (added.length === 0) {
        // A file that was dragged out of an archive has no path.
        if (jars.length > 0) toast.error(t('dashboard:mods.management.unableToResolvePath'));
        else if (files.some(isJar)) toast(t('setup.modlike.alreadyListed'));
        else toast.error(t('setup.modlike.onlyJar'));
        return;
      }
      // Appends to the list read at the top of this function. No wait lies between the two, so no
      // other change can be lost.
      updateConfig({ customJarFiles: [...customJarFiles, ...added] });
      toast.success(
        t('setup.modlike.addedFiles', {
          count: added.length,
          type: content === 'plugins' ? 'plugin' : 'mod',
        }),
      );
    },
  };
}
