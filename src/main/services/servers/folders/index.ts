import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join, normalize } from 'node:path';
import { FolderJournal } from '#node/folders/journal';
import { forbiddenFolderReason } from '#shared/rules/forbidden-folders';
import type { Failure } from '#shared/texts/failures';
import { application } from '../../../application';
import { text } from '../../../texts';
import { forbiddenFolderFailure } from './new-server-place';

export { checkPlaceForServer } from './new-server-place';

/** The work on whole folders of servers that is under way, or was cut short. */
export const folderJournal = new FolderJournal(
  join(application.userDataDir, 'unfinished-server-directories.json'),
);

/** The user may have named another folder for documents; their home itself stands for "none". */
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

/** Whether servers may live in a folder, and if not, what kind of place it is, in the user's words. */
export function evaluateForbiddenServerDirectory(path: string): FolderVerdict {
  const reason = forbiddenFolderReason(normalize(path), {
    programFiles: process.env.ProgramFiles,
    programFilesX86: process.env['ProgramFiles(x86)'],
    programData: process.env.ProgramData,
    windowsFolder: process.env.SystemRoot || 'C:/Windows',
    tempFolder: tmpdir(),
    documentsFolder: documentsFolder(),
    // An update replaces everything beside the application's own files.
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
