import type { Step } from '#node/steps';
import { hasVoiceChat } from '#shared/rules/voice-chat';
import { completePackRows, listLoaderApi } from '../services/content/installed';
import { keepPackOfPlayers } from '../services/game/instances';
import { tellPlayersOfVoiceChat } from '../services/network/voice-chat';
import { establishLedger } from '../services/online/world-files';
import {
  addOwnJars,
  addToList,
  beginFolder,
  type Creation,
  checkOwnFiles,
  chooseVersion,
  endPrograms,
  fillFolder,
  findJava,
  giveTunnels,
  noteListedMods,
  protectLog,
  removeFolder,
  startFirstTime,
  trackSuccess,
  writeSettings,
} from '../services/servers/creation';
import { saveDefaultServerIcon } from '../services/servers/icons';
import { startWatchers } from '../services/servers/live';
import { releaseListenPort } from '../services/servers/running';

/** Lists mods for the players of a server that runs already. */
const listed =
  (list: (serverId: string) => Promise<void>) =>
  async (creation: Creation): Promise<void> => {
    await list(creation.server.id);
    await noteListedMods(creation);
  };

/** Fills the folder of a new server. */
export const prepareServer: readonly Step<Creation>[] = [
  { name: 'files of the user', run: checkOwnFiles, limitMs: 10_000, onFailure: 'ends' },
  // Its own look at the drive is limited, and says which folder does not answer.
  { name: 'folder', run: beginFolder, undo: removeFolder, onFailure: 'ends' },
  { name: 'game version', run: chooseVersion, after: ['folder'], onFailure: 'ends' },
  { name: 'Java', run: findJava, after: ['folder'], onFailure: 'ends' },
  {
    name: 'server files',
    run: fillFolder,
    undo: endPrograms,
    after: ['folder', 'game version', 'Java'],
    onFailure: 'ends',
  },
  {
    // Before anything is added that another computer would not make itself, should the world be shared one day.
    name: 'list of prepared files',
    run: ({ server }) => establishLedger(server.serverPath, server),
    after: ['server files'],
    limitMs: 60_000,
  },
  {
    // Its owner plays with it, and nobody else has it.
    name: 'pack for the owner',
    run: ({ config: { modpackPath }, server }, signal) =>
      modpackPath?.trim() && keepPackOfPlayers(server.serverPath, modpackPath.trim(), signal),
    after: ['server files'],
  },
  { name: 'protection of the log', run: protectLog, after: ['server files'], onFailure: 'ends' },
  // Both change what is known of the server.
  { name: 'jars of the user', run: addOwnJars, after: ['protection of the log'], onFailure: 'ends' },
  {
    name: 'icon',
    run: ({ server }) => saveDefaultServerIcon(server.serverPath, server.serverType),
    limitMs: 10_000,
  },
];

/**
 * From the wish for a server to its place in the list. What fails or is cancelled before that leaves nothing behind;
 * from there on somebody may have played, and nothing takes the server back.
 */
export const createServer: readonly Step<Creation>[] = [
  ...prepareServer,
  { name: 'files are told', run: ({ progress }) => progress.finishStep() },
  {
    name: 'settings',
    run: writeSettings,
    undo: ({ server }) => releaseListenPort(server.id),
    after: ['server files'],
    limitMs: 10_000,
    onFailure: 'ends',
  },
  {
    name: 'first start',
    run: startFirstTime,
    undo: endPrograms, // a server that has started keeps its port until it stops
    after: ['protection of the log', 'settings'],
    limitMs: 30 * 60_000,
    onFailure: 'ends',
  },
  { name: 'place in the list', run: addToList, after: ['first start'], onFailure: 'ends', cancel: 'after' },
  {
    name: 'library of the loader',
    run: listed(listLoaderApi),
    after: ['place in the list'],
    limitMs: 10_000,
    cancel: 'no',
  },
  {
    name: 'files to follow',
    run: ({ server }) => startWatchers(server.id),
    after: ['place in the list'],
    cancel: 'no',
  },
  {
    name: 'pack of the players',
    run: listed(completePackRows),
    after: ['place in the list'],
    waited: 'no',
    limitMs: 60_000,
    cancel: 'no',
  },
  { name: 'start is told', run: ({ progress }) => progress.finishStep(), cancel: 'no' },
  // A cancellation ends it at once, and leaves the server.
  { name: 'tunnels', run: giveTunnels, after: ['place in the list', 'start is told'], cancel: 'no' },
  {
    name: 'voice chat of the players',
    run: (creation) => hasVoiceChat(creation.server) && listed(tellPlayersOfVoiceChat)(creation),
    after: ['place in the list'],
    waited: 'no',
    limitMs: 60_000,
    cancel: 'no',
  },
  { name: 'analytics', run: trackSuccess, waited: 'no', cancel: 'no' },
];
