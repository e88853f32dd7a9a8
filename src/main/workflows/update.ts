import type { Step } from '#node/steps';
import { application } from '../application';
import type { Host } from '../lifecycle/host';
import { currentMainWindow } from '../lifecycle/main-window';
import { holdsUnsavedChanges } from '../lifecycle/quit-question';
import { getVisibleScreen } from '../services/app/engagement';
import {
  checkUpdateSignature,
  downloadUpdate,
  prepareUpdate,
  type Update,
  type UpdaterParts,
} from '../services/app/updates';
import { isGameLaunching } from '../services/game/launch';
import { hasPendingTransfers } from '../services/online/shared-worlds';
import { folderJournal } from '../services/servers/folders';
import {
  getServerListSnapshot,
  isBackupUnderWay,
  isGettingContent,
  isServerFolderLocked,
} from '../services/servers/list';
import { isServerActive } from '../services/servers/running';

/** Prepares a newer version. The installed version stays unchanged until the application is closed. */
export const updateWorkflow: readonly Step<Update>[] = [
  { name: 'check signature', run: checkUpdateSignature, onFailure: 'abort' },
  { name: 'download update', run: downloadUpdate, onFailure: 'abort' },
  // Unpacks and tries the new version, so that a version that cannot run here is never installed.
  { name: 'prepare new version', run: prepareUpdate, after: ['download update'], onFailure: 'abort' },
];

/** Work that closing the application would interrupt. */
const inTheWay: Readonly<Record<string, () => boolean | Promise<boolean>>> = {
  'a running server': () => getServerListSnapshot().some(({ id }) => isServerActive(id)),
  'work on the folder of a server': async () =>
    getServerListSnapshot().some(({ id }) => isServerFolderLocked(id)) ||
    (await folderJournal.folders()).length > 0, // includes new servers
  'a backup': () => isBackupUnderWay(),
  'an installation of mods or plugins': () => isGettingContent(),
  'a transfer of a shared world': hasPendingTransfers,
  'a game that is being started': isGameLaunching,
  'unsaved changes': holdsUnsavedChanges,
  'the unfinished setup of a new server': () => getVisibleScreen() === 'setup_wizard',
};

async function wouldInterrupt(): Promise<boolean> {
  for (const [what, isThere] of Object.entries(inTheWay)) {
    if (!(await isThere())) continue;
    console.log(`[Updates] The new version waits until the application is closed, because of ${what}`);
    return true;
  }
  return false;
}

/** The arguments of this run without its link. A hidden window stays hidden after the restart. */
function startArguments(): readonly string[] {
  const kept = application.argv.filter((argument) => argument.startsWith('--') && argument !== '--hidden');
  return currentMainWindow()?.visible === false ? [...kept, '--hidden'] : kept;
}

export const updateParts = ({ quit }: Host): UpdaterParts => {
  let savedArguments: readonly string[] = [];
  return {
    workflow: updateWorkflow,
    wouldInterrupt,
    quit: () => {
      savedArguments = startArguments(); // read now, because the window is gone when the arguments are needed
      quit();
    },
    startArguments: () => savedArguments,
  };
};
