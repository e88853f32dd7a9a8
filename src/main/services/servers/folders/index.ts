import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join, normalize } from 'node:path';
import { FolderJournal } from '#node/folders/journal';
import { forbiddenFolderReason } from '#shared/rules/forbidden-folders';
import type { Failure } from '#shared/texts/failures';
import { application } from '../../../application';
import { text } from '../../../texts';
import { forbiddenFolderFailure } from './new-server-place';

export { checkPathForServer, checkPlaceForServer } from './new-server-place';

/** The journal of running and interrupted work on server folders. */
export const folderJournal = new FolderJournal(
  join(application.userDataDir, 'unfinished-server-directories.json'),
);

/** The user's documents folder. On Linux, it can be configured; the home folder means that there is none. */
function documentsFolder(): string | undefined {
  const home = homedir();
  const usual = join(home, 'Documents');
  if (process.platform !== 'linux') return usual;
  try {
    const settings = join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs');
    const named = /^\s*XDG_DOCUMENTS_DIR="(.*)"/m.exec(readFileSync(settings, 'utf8'))?.[1];
    if (named === undefined) return usual;
    const folder = normalize(named.replace(/^\$HOME(?=\/|$)/, () => home)).replace(/\/$/, '');
    return folder === home ? undefined : folder;
  } catch {
    return usual;
  }
}

type FolderVerdict =
  | { readonly forbidden: false }
  | { readonly forbidden: true; readonly label: string; readonly failure: Failure };

/** Whether a folder is allowed for servers, with the reason for the user if not. */
export function evaluateForbiddenServerDirectory(path: string): FolderVerdict {
  const reason = forbiddenFolderReason(normalize(path), {
    programFiles: process.env.ProgramFiles,
    programFilesX86: process.env['ProgramFiles(x86)'],
    programData: process.env.ProgramData,
    windowsFolder: process.env.SystemRoot || 'C:/Windows',
    tempFolder: tmpdir(),
    documentsFolder: documentsFolder(),
    // Updates replace this folder.
    appInstallationFolder: dirname(application.resourcesDir),
  });
  return reason
    ? {
        forbidden: true,
        label: text(`main.forbiddenDirectory.${reason}`),
        failure: forbiddenFolderFailure(path, reason),
      }
    : { forbidden: false };
}
