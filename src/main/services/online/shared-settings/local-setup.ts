import { mkdir } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import { entryPath } from '#node/archive';
import { messageOf } from '#node/errors';
import { errorOf, FailureError } from '#node/failure';
import { normalizeDir } from '#node/folders/journal';
import { exists } from '#node/paths';
import { serverKindOf } from '#shared/rules/server-kinds';
import { createServerId } from '#shared/rules/server-names';
import type { LocalSetupRequest } from '#shared/types/contract/online/shared-worlds';
import type { StoredServer } from '#shared/types/server-record';
import { beginServerFolder, discardServerFolder, freeBackupFolder } from '../../servers/creation';
import { evaluateForbiddenServerDirectory } from '../../servers/folders';
import {
  getServerListSnapshot,
  readServerList,
  updateServerInList,
  upsertServerInList,
} from '../../servers/list';
import { startWatchers } from '../../servers/live';
import { refreshServerProperties } from '../../servers/properties';
import { getLog4jPatchInfo, placeLog4jSettings } from '../../servers/versions';
import { backendClient, withSupabaseRetry } from '../backend';
import { setupRecord } from './setup-record';

/** Folders of unfinished set-ups by the ids of their shared servers. */
const runningSetups = new Map<string, string>();

/** The folder name comes from a server name that another member chose, and must not be trusted. */
function validateFolder(saveLocation: string): string {
  const given = saveLocation.trim();
  if (!isAbsolute(given)) throw new FailureError('newServerWithoutFolder');
  const hasParentSteps = given.split(/[\\/]/).includes('..');
  const folder = normalizeDir(given);
  try {
    if (hasParentSteps || entryPath(basename(folder), 'win32') === '')
      throw new Error('This is not a valid folder name');
  } catch (cause) {
    throw new FailureError('folderNotWritable', { folder: given }, { cause });
  }
  const verdict = evaluateForbiddenServerDirectory(folder);
  if (verdict.forbidden) throw errorOf(verdict.failure);
  return folder;
}

/** For steps that later starts repeat, so that a failure must not undo the set-up. */
async function tryOrLog(what: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.error(`[LocalSetup] ${what}:`, messageOf(error));
  }
}

/** In some Minecraft versions, players can attack a server through its log. */
async function applyLog4jFix({ id, serverType, version, jvmArgs = [], serverPath = '' }: StoredServer) {
  if (serverKindOf(serverType)?.hasSafeLog || !version) return;
  const { jvmArgs: needed } = await getLog4jPatchInfo(version);
  const missing = needed.filter((argument) => !jvmArgs.includes(argument));
  if (missing.length) {
    await updateServerInList(id, (server) => ({ jvmArgs: [...(server.jvmArgs ?? []), ...missing] }));
  }
  await placeLog4jSettings(serverPath, needed);
}

/** Two copies on one computer would both have the host role, and save different worlds. */
async function checkIsOnlyCopy(cloudServerId: string, userId: string): Promise<void> {
  const sameWorld = getServerListSnapshot().filter(
    (server) => server.supabaseLocalServerId === cloudServerId,
  );
  const copy = sameWorld.find(({ supabaseUserId }) => supabaseUserId === userId);
  if (copy) throw new FailureError('sharedCopyHere', { server: copy.name });
  const [unlinked] = sameWorld.filter(({ supabaseUserId }) => !supabaseUserId);
  const client = unlinked && (await backendClient());
  if (!client) return;
  // An unlinked copy of the user's own server means that sharing it was interrupted. Others are left from old memberships.
  const { data } = await withSupabaseRetry(() =>
    client.from('servers').select('id').match({ id: cloudServerId, owner: userId }).maybeSingle(),
  );
  if (data) throw new FailureError('linkCutShort', { server: unlinked.name });
}

/** Creates the folder and the local record of a shared server. Returns the id of the record. */
export async function setUpLocally(
  request: LocalSetupRequest,
  fetchSettings: (serverId: string) => Promise<void>,
): Promise<string> {
  const session = (await (await backendClient())?.auth.getSession())?.data.session;
  if (!session) throw new FailureError('setupNeedsSignIn');
  const { supabaseId, serverName } = request;
  const serverPath = validateFolder(request.saveLocation);
  if (runningSetups.has(supabaseId)) throw new FailureError('sharedCopyHere', { server: serverName });
  const others = [...runningSetups.values()];
  runningSetups.set(supabaseId, serverPath);
  let server: StoredServer;
  try {
    await checkIsOnlyCopy(supabaseId, session.user.id);
    const now = Date.now();
    server = setupRecord(request, {
      id: createServerId(now),
      userId: session.user.id,
      serverPath,
      backupPath: await freeBackupFolder(serverPath, await readServerList()),
      now,
    });
    const wasThere = await exists(serverPath);
    await beginServerFolder(serverPath, others);
    try {
      await upsertServerInList(server);
    } catch (error) {
      await discardServerFolder(serverPath);
      // The folder existed before, and stays.
      if (wasThere) await mkdir(serverPath, { recursive: true });
      throw error;
    }
  } finally {
    runningSetups.delete(supabaseId);
  }
  const log4jFix = tryOrLog('Could not apply the Log4j fix', () => applyLog4jFix(server));
  await tryOrLog('Could not watch the files', () => startWatchers(server.id));
  await tryOrLog('Could not fetch the shared settings', () => fetchSettings(server.id));
  await tryOrLog('Could not read the properties', () =>
    refreshServerProperties({ id: server.id, serverPath }),
  );
  await log4jFix; // the fix writes into the folder
  return server.id;
}
