/*
 * Connects the IPC channels for worlds to the file dialogs, the world lists and the checks of both
 * editions. Picking and importing are separate calls: a picker only returns a path, and the import
 * handlers validate whatever path they receive. Both imports run through `checkWorld`, which turns
 * a thrown error into an unsuccessful result instead of rejecting. Checks and start folders are
 * accessed under a time limit, so that a folder that does not respond cannot hold up the answer
 * forever.
 */
import { homedir } from 'node:os';
import { isAbsolute, join, normalize } from 'node:path';
import { TimeoutError } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError, failureOf } from '#node/failure';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { exists } from '#node/paths';
import type { AcceptedWorld, WorldImportResult } from '#shared/types/contract/servers/worlds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import type { Desktop, FileDialogOptions } from '../../../shell';
import { text } from '../../../texts';
import { checkBedrockWorld, isWorldArchive } from './bedrock-world';
import { getBedrockWorldsPath, getMinecraftSavesPath } from './game-folders';
import { checkJavaWorld } from './java-world';
import { getAvailableBedrockWorlds, getAvailableMinecraftWorlds } from './world-info';

export { versionOfWorldIn } from './java-world';
export { settingsOfWorldIn } from './settings-of-world';

/**
 * What differs between the imports of the two editions. `sourcePath` is `unknown` because it
 * arrives over IPC, where its type is not guaranteed at runtime.
 */
interface WorldCheck {
  readonly sourcePath: unknown;
  readonly check: (path: string) => Promise<AcceptedWorld>;
  readonly nothingGiven: string;
  readonly accepted: (path: string) => string;
}

/** Checks a world without copying it. The creation of the server copies it later. */
async function checkWorld({
  sourcePath,
  check,
  nothingGiven,
  accepted,
}: WorldCheck): Promise<WorldImportResult> {
  try {
    // Must come before `normalize`, which throws for a non-string and turns an empty string into
    // `.`, the working directory.
    if (typeof sourcePath !== 'string' || !sourcePath) throw new Error(nothingGiven);
    const path = normalize(sourcePath);
    if (!isAbsolute(path)) throw new Error('Source path must be absolute');
    // Errors are translated here, where the normalized path is known, and the outer `catch` then
    // turns them into a result.
    const world = await withFolderTimeout(path, () => check(path)).catch((error) => {
      throw explained(error, path);
    });
    return { success: true, message: accepted(path), ...world };
  } catch (error) {
    return { success: false, message: messageOf(error), failure: failureOf(error) };
  }
}

/**
 * Replaces timeouts and denied access with failures that name the path. Everything else is
 * returned as it is, so a failure thrown by a check keeps its own code.
 */
function explained(error: unknown, path: string): unknown {
  if (error instanceof TimeoutError) return new FailureError('worldFolderSilent', { path });
  const isForbidden = codeOf(error) === 'EACCES' || codeOf(error) === 'EPERM';
  return isForbidden ? new FailureError('worldNotReadable', { path }, { cause: error }) : error;
}

/** Limits the delay of the file dialog if the home folder does not respond. */
const FOLDER_CHECK_MS = 1000;

/**
 * Gives `undefined` for a null path, a missing folder, an error or a timeout, so the dialog still
 * opens, only without a start folder.
 */
async function existingFolder(folder: string | null): Promise<string | undefined> {
  if (!folder) return undefined;
  const isThere = await withFolderTimeout(folder, () => exists(folder), FOLDER_CHECK_MS).catch(() => false);
  return isThere ? folder : undefined;
}

export function registerWorldHandlers(desktop: Pick<Desktop, 'chooseFiles'>): void {
  const choose = async (options: FileDialogOptions): Promise<string | null> => {
    // An empty selection becomes an empty string, which is not absolute, and so ends as `null`.
    const [picked = ''] = await desktop.chooseFiles(options);
    return isAbsolute(picked) ? normalize(picked) : null;
  };

  handle(IPC_CHANNELS.PICK_DIRECTORY, async (_event, { directory } = {}) => {
    // `directory` is either this fixed word, a path to start from when choosing a server folder,
    // or absent, which means the Java saves.
    const isForBedrock = directory === 'BEDROCK_WORLDS';
    if (directory && !isForBedrock) {
      const title = text('main.serverDirectory.selectServerFolder');
      return choose({ kind: 'folder', title, startIn: normalize(directory) });
    }
    const startIn = await existingFolder(isForBedrock ? getBedrockWorldsPath() : getMinecraftSavesPath());
    return choose({ kind: 'folder', title: text('main.worldDialog.selectWorldFolder'), startIn });
  });
  handle(IPC_CHANNELS.PICK_BEDROCK_WORLD_IMPORT, async () => {
    // The second folder is tried only if the first is not found, as on platforms where the Bedrock
    // path is `null`. The two limits add up, so the dialog may wait about two seconds.
    const path = await choose({
      kind: 'file',
      title: text('main.worldDialog.importWorld'),
      buttonLabel: text('main.worldDialog.importButton'),
      startIn:
        (await existingFolder(getBedrockWorldsPath())) ??
        (await existingFolder(join(homedir(), 'Downloads'))),
      filters: [{ name: 'Minecraft Worlds', extensions: ['mcworld'] }],
    });
    // Judged by the file extension alone; the content is examined only on import.
    return path === null ? null : { path, isArchive: isWorldArchive(path) };
  });

  handle(IPC_CHANNELS.GET_AVAILABLE_MINECRAFT_WORLDS, () => getAvailableMinecraftWorlds());
  handle(IPC_CHANNELS.GET_AVAILABLE_BEDROCK_WORLDS, () => getAvailableBedrockWorlds());

  handle(IPC_CHANNELS.IMPORT_WORLD, (_event, { sourcePath }) =>
    checkWorld({
      sourcePath,
      check: checkJavaWorld,
      nothingGiven: 'Invalid source path provided',
      accepted: () => 'World validated successfully.',
    }),
  );
  handle(IPC_CHANNELS.IMPORT_BEDROCK_WORLD, (_event, { sourcePath }) =>
    checkWorld({
      sourcePath,
      check: checkBedrockWorld,
      nothingGiven: 'No source path provided',
      // Uses the same test by which `checkBedrockWorld` picks its branch, so the message matches
      // the check that ran.
      accepted: (path) =>
        isWorldArchive(path) ? 'Bedrock .mcworld archive validated.' : 'Bedrock world folder validated.',
    }),
  );
}
