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
import { areWorldsMoving } from '../services/online/shared-worlds';
import { folderJournal } from '../services/servers/folders';
import { getServerListSnapshot, isBackupUnderWay, isServerFolderLocked } from '../services/servers/list';
import { isServerActive } from '../services/servers/running';

/** How a newer version comes to lie ready. Until the application is closed, nothing of the present one changes. */
export const updateRoad: readonly Step<Update>[] = [
  { name: 'signature of the makers', run: checkUpdateSignature, onFailure: 'ends' },
  { name: 'download', run: downloadUpdate, onFailure: 'ends' },
  // Unpacked and tried out, so that a version that cannot run here never takes the place of one that does.
  { name: 'new version made ready', run: prepareUpdate, after: ['download'], onFailure: 'ends' },
];

/** What closing the application would break off. */
const inTheWay: Readonly<Record<string, () => boolean | Promise<boolean>>> = {
  'a running server': () => getServerListSnapshot().some(({ id }) => isServerActive(id)),
  'work on the folder of a server': async () =>
    getServerListSnapshot().some(({ id }) => isServerFolderLocked(id)) ||
    (await folderJournal.folders()).length > 0, // new servers, too
  'a backup': () => isBackupUnderWay(),
  'a world on its way': areWorldsMoving,
  'a game that is being started': isGameLaunching,
  'unsaved changes': holdsUnsavedChanges,
  'an open wizard': () => getVisibleScreen() === 'setup_wizard',
};

async function wouldInterrupt(): Promise<boolean> {
  for (const [what, isThere] of Object.entries(inTheWay)) {
    if (!(await isThere())) continue;
    console.log(`[Updates] The new version waits until the application is closed, because of ${what}`);
    return true;
  }
  return false;
}

/** As this run was started, without its link. A window that nobody sees stays out of sight. */
function startArguments(): readonly string[] {
  const kept = application.argv.filter((argument) => argument.startsWith('--') && argument !== '--hidden');
  return currentMainWindow()?.visible === false ? [...kept, '--hidden'] : kept;
}

export const updateParts = ({ quit }: Host): UpdaterParts => {
  let wanted: readonly string[] = [];
  return {
    road: updateRoad,
    wouldInterrupt,
    quit: () => {
      wanted = startArguments(); // the window is gone when they are needed
      quit();
    },
    startArguments: () => wanted,
  };
};
