/*
 * Answers the window's requests to read and write the properties file of a server. Both handlers
 * pass the folder from the request through one check against the current server list, and the work
 * on the file starts only after a match. A refused folder and a failed read or write come back the
 * same way, as a failure result instead of a rejected promise.
 */
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { failure, type Result, success } from '#shared/types/result';
import { wrapIpc } from '../../app/failures';
import { getServerListSnapshot } from '../list';
import { readServerProperties, writeServerProperties } from '../properties';
import { ServerSetupErrors } from './errors';

/** Restricts the window to the properties files of listed servers. */
async function inServerFolder<Value>(
  serverPath: string,
  work: (server: { readonly id: string; readonly serverPath: string }) => Promise<Value>,
): Promise<Result<Value>> {
  try {
    // The paths are compared as plain text, so `/servers/a/` does not match a listed `/servers/a`.
    const server = getServerListSnapshot().find((listed) => listed.serverPath === serverPath);
    if (!server) throw new Error(`${serverPath} is not the folder of a server`);
    // The `await` keeps a rejection of `work` inside this `try`; without it the promise itself
    // would be wrapped as a success.
    return success(await work({ id: server.id, serverPath }));
  } catch (cause) {
    const error = ServerSetupErrors.serverPreparationFailed({ serverDirectory: serverPath }, cause);
    const unknown = {
      code: 'propertiesOutOfReach',
      values: { folder: serverPath, detail: messageOf(cause) },
    } as const;
    return failure({ ...error, failure: knownFailureOf(cause) ?? unknown });
  }
}

export function registerPropertiesChannels(): void {
  wrapIpc(IPC_CHANNELS.READ_SERVER_PROPERTIES, (_event, { serverPath }) =>
    inServerFolder(serverPath, async () => ({ content: await readServerProperties(serverPath) })),
  );
  wrapIpc(IPC_CHANNELS.WRITE_SERVER_PROPERTIES, (_event, { serverDirectory, content, baseContent }) =>
    inServerFolder(serverDirectory, async (server) => {
      // The reply carries the text that the write returned, not the `content` of the request.
      const written = await writeServerProperties(server, content, baseContent);
      return { success: true, content: written };
    }),
  );
}
