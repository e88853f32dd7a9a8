import { FailureError } from '#node/failure';
import type { Step } from '#node/steps';
import { hasVoiceChat } from '#shared/rules/voice-chat';
import { completePackRows, listLoaderApi } from '../services/content/installed';
import { keepPackOfPlayers } from '../services/game/instances';
import { addVoiceChatModForPlayers } from '../services/network/voice-chat';
import { establishLedger } from '../services/online/world-files';
import {
  addToList,
  addUserJars,
  applyLog4jFix,
  beginFolder,
  type Creation,
  checkUserFiles,
  chooseVersion,
  copyUserJars,
  createTunnels,
  fillFolder,
  findJava,
  removeFolder,
  startFirstTime,
  stopPrograms,
  trackSuccess,
  updateRunningGameMods,
  writeSettings,
} from '../services/servers/creation';
import { saveDefaultServerIcon } from '../services/servers/icons';
import { startWatchers } from '../services/servers/live';
import { releaseListenPort } from '../services/servers/running';

/** Runs a step that changes the server's list of mods, while the new server already runs. */
const changingModList =
  (list: (serverId: string) => Promise<void>) =>
  async (creation: Creation): Promise<void> => {
    await list(creation.server.id);
    await updateRunningGameMods(creation);
  };

/** The steps that prepare the folder of a new server. */
export const prepareServer: readonly Step<Creation>[] = [
  { name: 'check user files', run: checkUserFiles, limitMs: 10_000, onFailure: 'abort' },
  // No time limit here: the step has its own, and its failure names the folder that does not respond.
  { name: 'begin server folder', run: beginFolder, undo: removeFolder, onFailure: 'abort' },
  // The preparation can take an hour, in which the user may move or delete these files.
  { name: 'copy user jars', run: copyUserJars, after: ['begin server folder'], onFailure: 'abort' },
  {
    // The owner also needs this modpack to play.
    name: 'copy modpack',
    run: ({ config: { modpackPath }, server }, signal) =>
      modpackPath?.trim() && keepPackOfPlayers(server.serverPath, modpackPath.trim(), signal),
    after: ['begin server folder'],
    onFailure: 'abort',
  },
  { name: 'choose game version', run: chooseVersion, after: ['begin server folder'], onFailure: 'abort' },
  { name: 'find Java', run: findJava, after: ['begin server folder'], onFailure: 'abort' },
  {
    name: 'prepare server files',
    run: fillFolder,
    undo: stopPrograms,
    after: ['begin server folder', 'copy modpack', 'choose game version', 'find Java'],
    onFailure: 'abort',
  },
  {
    // Runs before user files are added, because the computers of other members prepare the recorded files themselves.
    name: 'record prepared files',
    run: ({ server }) => establishLedger(server.serverPath, server),
    after: ['prepare server files'],
    limitMs: 60_000,
  },
  { name: 'apply Log4j fix', run: applyLog4jFix, after: ['prepare server files'], onFailure: 'abort' },
  // Runs after the Log4j fix, because both change the server record.
  {
    name: 'add user jars',
    run: addUserJars,
    after: ['copy user jars', 'apply Log4j fix'],
    onFailure: 'abort',
  },
  {
    name: 'save icon',
    run: ({ server }) =>
      saveDefaultServerIcon(server.serverPath, server.serverType).catch((cause) => {
        throw new FailureError('iconNotSaved', { server: server.name }, { cause });
      }),
    limitMs: 10_000,
    onFailure: 'report',
  },
];

/**
 * The steps that create a server. A failure or a cancellation removes everything, until the server is in the list: from
 * then on players may have joined, and the server stays.
 */
export const createServer: readonly Step<Creation>[] = [
  ...prepareServer,
  { name: 'report files ready', run: ({ progress }) => progress.finishStep() },
  {
    name: 'write settings',
    run: writeSettings,
    undo: ({ server }) => releaseListenPort(server.id),
    after: ['prepare server files'],
    limitMs: 10_000,
    onFailure: 'abort',
  },
  {
    name: 'first start',
    run: startFirstTime,
    undo: stopPrograms, // also releases the port
    after: ['apply Log4j fix', 'write settings'],
    onFailure: 'abort',
  },
  {
    name: 'add to server list',
    run: addToList,
    after: ['first start'],
    onFailure: 'abort',
    onCancel: 'finish',
  },
  {
    // Players need the library of the mod loader too, such as Fabric API.
    name: 'list loader API',
    run: (creation) =>
      changingModList(listLoaderApi)(creation).catch((cause) => {
        throw new FailureError('contentNotInLine', { server: creation.server.name }, { cause });
      }),
    after: ['add to server list'],
    limitMs: 10_000,
    onFailure: 'report',
    onCancel: 'ignore',
  },
  {
    name: 'watch files',
    run: ({ server }) => startWatchers(server.id),
    after: ['add to server list'],
    onCancel: 'ignore',
  },
  {
    name: 'complete modpack details',
    run: changingModList(completePackRows),
    after: ['add to server list'],
    mode: 'background',
    limitMs: 60_000,
    onCancel: 'ignore',
  },
  { name: 'report server started', run: ({ progress }) => progress.finishStep(), onCancel: 'ignore' },
  // Cancelling this step keeps the server.
  {
    name: 'create tunnels',
    run: createTunnels,
    after: ['add to server list', 'report server started'],
    onCancel: 'ignore',
  },
  {
    name: 'list voice chat mod for players',
    run: (creation) => hasVoiceChat(creation.server) && changingModList(addVoiceChatModForPlayers)(creation),
    after: ['add to server list'],
    mode: 'background',
    limitMs: 60_000,
    onCancel: 'ignore',
  },
  { name: 'track creation', run: trackSuccess, mode: 'background', onCancel: 'ignore' },
];
