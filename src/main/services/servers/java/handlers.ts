/*
 * Connects the window's Java channels to one shared `JavaRuntimes` object and turns outcomes into
 * plain answers. A picked path is resolved to an executable, probed, compared with the accepted
 * major versions and added to the list before the window gets its answer; a path sent for
 * detection goes through the same checks. Download requests start an installation, and a separate
 * channel waits for one that is already running. No state is kept here: what is known or being
 * installed lives in `runtimes` and its list.
 */
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { parse } from 'node:path';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import {
  COMPATIBLE_JAVA_VERSIONS,
  COMPATIBLE_JAVA_VERSIONS_STRING,
  getJavaCompatibilityInfo,
  type JavaCompatibilityInfo,
  runsWithJavaFrom,
} from '#shared/rules/java-compatibility';
import { editionOf } from '#shared/rules/server-kinds';
import { formatStage, type Stage } from '#shared/texts/stages';
import type { CachedJavaEntry, JavaChoice, WantedJava } from '#shared/types/contract/servers/java';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { success } from '#shared/types/result';
import { handle, sendToWindow } from '../../../channels';
import type { Desktop, ShellWindow } from '../../../shell';
import { text } from '../../../texts';
import { wrapIpc } from '../../app/failures';
import { findJavaExecutables } from './discovery';
import { findJavaNeeds } from './needs';
import { JAVA_NAME, probeJava } from './probe';
import type { JavaRuntimes } from './runtimes';

/** The assumed Java version for an unknown game version. */
const USUAL_MAJOR = 21;

/**
 * A `FailureError` passes on its structured failure beside the message, while a plain string gives
 * the message alone.
 */
const refuse = (reason: FailureError | string): JavaChoice =>
  typeof reason === 'string'
    ? { success: false, message: reason }
    : { success: false, message: reason.message, failure: reason.failure };
const choose = ({ path, version, majorVersion }: Omit<CachedJavaEntry, 'updatedAt'>): JavaChoice => ({
  success: true,
  path,
  version,
  majorVersion,
});
/**
 * Tests for membership, not for a range: a version between two accepted ones is still refused.
 */
const isAccepted = ({ majorVersion }: Pick<CachedJavaEntry, 'majorVersion'>) =>
  COMPATIBLE_JAVA_VERSIONS.includes(majorVersion);

/** Reports the progress of a Java installation to a window. */
const reportStage =
  (window: ShellWindow | undefined, { majorVersion, serverId }: WantedJava) =>
  (phrase: Stage): void =>
    sendToWindow(window, IPC_CHANNELS.JAVA_DOWNLOAD_PROGRESS, {
      majorVersion,
      stage: formatStage(phrase),
      phrase,
      serverId,
    });

/**
 * Bedrock is answered without a search for the needs of the game version. For other editions, an
 * undefined result of `findJavaNeeds` falls back to Java 21.
 */
async function compatibilityOf(version: string, serverType?: string): Promise<JavaCompatibilityInfo> {
  if (editionOf(serverType) === 'bedrock') return getJavaCompatibilityInfo(version, serverType);
  return (await findJavaNeeds(version, serverType)) ?? runsWithJavaFrom(USUAL_MAJOR);
}

export function registerJavaChannels(runtimes: JavaRuntimes, desktop: Pick<Desktop, 'chooseFiles'>): void {
  const { list } = runtimes;

  /** Checks and saves a runtime that the user has picked. */
  async function accept(path: string): Promise<JavaChoice> {
    let java: Awaited<ReturnType<typeof probeJava>>;
    try {
      // A probe has two ways to fail: it throws if the file cannot be run, and returns nothing if
      // the output is not that of a Java. Each gets its own message.
      java = await probeJava(path);
    } catch (error) {
      console.warn('[Java] The selected file does not run:', messageOf(error));
      return refuse(new FailureError('javaPickNotRun'));
    }
    if (!java) return refuse(new FailureError('javaPickInvalid'));
    if (!isAccepted(java)) {
      // The newest version is split off because the sentence names it separately: 8, 11, 16, 17,
      // 21 and 25 become "8, 11, 16, 17, 21" and "25".
      const [accepted, newest] = [COMPATIBLE_JAVA_VERSIONS.slice(0, -1), COMPATIBLE_JAVA_VERSIONS.at(-1)];
      const values = { version: java.version, accepted: accepted.join(', '), newest: String(newest) };
      return refuse(new FailureError('javaPickNotAccepted', values));
    }
    // Comes after the checks, so a refused file never enters the list. Subscribed windows are sent
    // the new list before the picker gets its answer.
    await list.add(java);
    return choose(java);
  }

  async function pick(): Promise<JavaChoice> {
    const [picked] = await desktop.chooseFiles({
      title: text('main.javaDialog.selectJava'),
      kind: 'fileOrFolder',
      startIn: runtimes.places().find(existsSync) ?? parse(process.cwd()).root,
      filters: JAVA_NAME.endsWith('.exe') ? [{ name: 'Java Executable', extensions: ['exe'] }] : undefined,
    });
    if (picked === undefined) {
      return { success: false, message: text('main.javaDialog.noJavaSelected'), isCancelled: true };
    }
    const entry = await stat(picked).catch(() => undefined);
    if (!entry) return refuse(new FailureError('javaPickUnreadable'));
    // For a folder, only the first executable found counts. If that one is refused, the others in
    // the folder are not tried.
    const path = entry.isDirectory() ? (await findJavaExecutables(picked))[0] : picked;
    return path === undefined
      ? refuse(new FailureError('javaPickWithoutJava', { name: JAVA_NAME }))
      : accept(path);
  }

  handle(IPC_CHANNELS.JAVA_LIST_SUBSCRIBE, async ({ window }) => {
    await list.subscribe(window);
    return { success: true };
  });
  handle(IPC_CHANNELS.JAVA_LIST_UNSUBSCRIBE, ({ window }) => {
    list.unsubscribe(window);
    return { success: true };
  });
  handle(IPC_CHANNELS.JAVA_SELECT_MANUAL, () =>
    pick().catch((error) => {
      console.error('[Java] The file dialog failed:', messageOf(error));
      return refuse('Error selecting Java executable');
    }),
  );
  handle(IPC_CHANNELS.JAVA_DETECT_VERSION, async (_event, path) => {
    try {
      // The `await` keeps a rejection inside this `try`; without it, the error would bypass the
      // `catch` below.
      if (path) return await accept(path);
      const javas = (await runtimes.scan()).filter(isAccepted);
      // `filter` has made a new array, so sorting leaves the result of the scan untouched. Equal
      // major versions keep the order of the scan.
      const [best] = javas.sort((a, b) => b.majorVersion - a.majorVersion);
      return best ? choose(best) : refuse(`No Java ${COMPATIBLE_JAVA_VERSIONS_STRING} installations found`);
    } catch (error) {
      console.error('[Java] The version could not be detected:', messageOf(error));
      return refuse('Error detecting Java version');
    }
  });
  handle(IPC_CHANNELS.JAVA_GET_ALL_VERSIONS, async () => {
    try {
      return { success: true, installations: await runtimes.scan() };
    } catch (error) {
      console.error('[Java] The search failed:', messageOf(error));
      return { success: false, message: 'Error detecting Java installations', installations: [] };
    }
  });

  handle(IPC_CHANNELS.DOWNLOAD_JAVA_VERSION, async (_event, major) => {
    // Answers at once instead of waiting for the running download. Its outcome is available
    // through the channel for waiting.
    if (runtimes.isInstalling(major)) return { success: true, message: 'Already downloading.' };
    return runtimes.install(major).then(
      () => ({ success: true }),
      () => ({ success: false, error: 'Java download failed' }),
    );
  });
  handle(IPC_CHANNELS.WAIT_FOR_JAVA_DOWNLOAD, async (_event, { majorVersion }) => {
    // A failed download is ignored here because the search below decides the answer: the path if
    // the runtime is there, otherwise null.
    if (runtimes.isInstalling(majorVersion)) await runtimes.install(majorVersion).catch(() => {});
    return (await runtimes.find(majorVersion)) ?? null;
  });
  handle(IPC_CHANNELS.CHECK_AND_DOWNLOAD_JAVA, ({ window }, request) =>
    runtimes.check(request, reportStage(window, request)),
  );

  wrapIpc(IPC_CHANNELS.IS_JAVA_VERSION_INSTALLED, async (_event, javaVersion) =>
    success({ javaVersion, isInstalled: (await runtimes.find(javaVersion)) !== undefined }),
  );
  wrapIpc(
    IPC_CHANNELS.CHECK_JAVA_COMPATIBILITY,
    async (_event, { versionId, javaMajorVersion, serverType }) => {
      // `works_with` must not be empty, since `Math.max()` of nothing is -Infinity. For 1.20.4 the
      // limits are 17 and 21.
      const { works_with, notes } = await compatibilityOf(versionId, serverType);
      return success({
        isCompatible: works_with.includes(javaMajorVersion),
        currentJavaVersion: javaMajorVersion,
        message: notes,
        highestCompatibleVersion: Math.max(...works_with),
        lowestCompatibleVersion: Math.min(...works_with),
      });
    },
  );
}
