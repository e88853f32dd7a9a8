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
import { beginServerFolder, discardServerFolder } from '../../servers/creation';
import { evaluateForbiddenServerDirectory } from '../../servers/folders';
import { getServerListSnapshot, updateServerInList, upsertServerInList } from '../../servers/list';
import { startWatchers } from '../../servers/live';
import { refreshServerProperties } from '../../servers/properties';
import { getLog4jPatchInfo, placeLog4jSettings } from '../../servers/versions';
import { backendClient, withSupabaseRetry } from '../backend';
import { setupRecord } from './setup-record';

/** What is being set up at this moment: the folders of worlds. */
const begun = new Map<string, string>();

/** The name of the folder comes from the name of a server, which somebody else has chosen. */
function checkedFolder(saveLocation: string): string {
  const given = saveLocation.trim();
  if (!isAbsolute(given)) throw new FailureError('newServerWithoutFolder');
  const isUpwards = given.split(/[\\/]/).includes('..');
  const folder = normalizeDir(given);
  try {
    if (isUpwards || entryPath(basename(folder), 'win32') === '')
      throw new Error('It is no name of a folder');
  } catch (cause) {
    throw new FailureError('folderNotWritable', { folder: given }, { cause });
  }
  const verdict = evaluateForbiddenServerDirectory(folder);
  if (verdict.forbidden) throw errorOf(verdict.failure);
  return folder;
}

/** What fails here is made up for later, and does not take the server back. */
async function attempt(what: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.error(`[LocalSetup] ${what}:`, messageOf(error));
  }
}

/** Some versions let players take a server over through its log. */
async function applyLog4jFix({ id, serverType, version, jvmArgs = [], serverPath = '' }: StoredServer) {
  if (serverKindOf(serverType)?.hasSafeLog || !version) return;
  const { jvmArgs: needed } = await getLog4jPatchInfo(version);
  const missing = needed.filter((argument) => !jvmArgs.includes(argument));
  if (missing.length) {
    await updateServerInList(id, (server) => ({ jvmArgs: [...(server.jvmArgs ?? []), ...missing] }));
  }
  await placeLog4jSettings(serverPath, needed);
}

/** Both of two copies on one computer would have the role of the host at the same time, and part the world. */
async function checkIsOnlyCopy(cloudServerId: string, userId: string): Promise<void> {
  const here = getServerListSnapshot().filter((server) => server.supabaseLocalServerId === cloudServerId);
  const copy = here.find(({ supabaseUserId }) => supabaseUserId === userId);
  if (copy) throw new FailureError('sharedCopyHere', { server: copy.name });
  const [unlinked] = here.filter(({ supabaseUserId }) => !supabaseUserId);
  const client = unlinked && (await backendClient());
  if (!client) return;
  // Somebody else's is what is left of an earlier membership. One's own was shared, and the answer was lost.
  const { data } = await withSupabaseRetry(() =>
    client.from('servers').select('id').match({ id: cloudServerId, owner: userId }).maybeSingle(),
  );
  if (data) throw new FailureError('linkCutShort', { server: unlinked.name });
}

/** Gives a shared server a folder and a place in the list of this computer. Answers its id. */
export async function setUpLocally(
  request: LocalSetupRequest,
  fetchSettings: (serverId: string) => Promise<void>,
): Promise<string> {
  const session = (await (await backendClient())?.auth.getSession())?.data.session;
  if (!session) throw new FailureError('setupNeedsSignIn');
  const { supabaseId, serverName } = request;
  const serverPath = checkedFolder(request.saveLocation);
  const now = Date.now();
  const server = setupRecord(request, { id: createServerId(now), userId: session.user.id, serverPath, now });
  if (begun.has(supabaseId)) throw new FailureError('sharedCopyHere', { server: serverName });
  const others = [...begun.values()];
  begun.set(supabaseId, serverPath);
  try {
    await checkIsOnlyCopy(supabaseId, session.user.id);
    const wasThere = await exists(serverPath);
    await beginServerFolder(serverPath, others);
    try {
      await upsertServerInList(server);
    } catch (error) {
      await discardServerFolder(serverPath);
      if (wasThere) await mkdir(serverPath, { recursive: true });
      throw error;
    }
  } finally {
    begun.delete(supabaseId);
  }
  const isProtected = attempt('The log is not protected yet', () => applyLog4jFix(server));
  await attempt('The files are not followed', () => startWatchers(server.id));
  await attempt('The settings of the server were not read', () => fetchSettings(server.id));
  await attempt('The properties were not read', () => refreshServerProperties({ id: server.id, serverPath }));
  await isProtected; // it writes into the folder
  return server.id;
}
