/*
 * Builds the frozen object through which the page talks to the host. `createHostBridge` opens one
 * connection and hands its functions to all parts, so they share one sequence of ids and one set
 * of subscriptions. Plain members are generated from a table, the generic calls under `ipc` are
 * limited by lists of channels, and the rest is written by hand where arguments or answers need
 * work. Handwritten members come after the generated ones and so replace any of the same name.
 */
import {
  forgeGameVersions,
  type LoaderVersionEntry,
  neoForgeGameVersions,
  type VersionChoice,
} from '#shared/rules/loader-versions';
import type { VersionChoices } from '#shared/types/contract/servers/versions';
import { INVOKE_LIST, ON_LIST, REMOVE_ALL_LIST, SEND_LIST } from '#shared/types/core/bridge-lists';
import type { HostTransport } from '#shared/types/core/bridge-protocol';
import {
  FORWARDED_MEMBERS,
  type ForwardedMember,
  type ForwardedMembers,
  type GenericCalls,
  type HostBridge,
} from '#shared/types/core/host-bridge';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { connect, dictionary, type HostConnection } from './connection';

const { freeze } = Object;

function messageOf(error: unknown): string {
  // An error with an empty message gives its name, such as 'Error'; a thrown value that is no
  // error gives its text.
  return error instanceof Error && error.message ? error.message : String(error);
}

/** For members that never reject: they resolve with the failure instead. */
async function orFailure<Answer>(request: Promise<unknown>): Promise<Answer> {
  try {
    // The `await` must stay inside the `try`: a promise returned directly would reject past the
    // `catch`.
    return (await request) as Answer;
  } catch (error) {
    return { success: false, error: messageOf(error) } as Answer;
  }
}

/**
 * An array describes one member, any other object a group of them, to any depth.
 */
type Table = { readonly [name: string]: ForwardedMember | Table };
const isMember = (entry: ForwardedMember | Table): entry is ForwardedMember => Array.isArray(entry);

function forwardedMembers(table: Table, request: HostConnection['request']): object {
  // `sent` is either the name of a field or the number of arguments to pass on. With 'serverId',
  // the call `checkJava('id')` sends `{ serverId: 'id' }`. With 3 and `false` as `otherwise`, the
  // arguments 'p' and 'id' become 'p', 'id', `false`. Surplus arguments are cut off.
  const memberOf = ([channel, sent, otherwise]: ForwardedMember) => {
    if (typeof sent === 'string') return (value: unknown) => request(channel, { [sent]: value });
    return (...given: unknown[]) => {
      const args = given.slice(0, sent);
      if (otherwise !== undefined && args[sent - 1] === undefined) args[sent - 1] = otherwise;
      return request(channel, ...args);
    };
  };
  // Freezing does not reach nested objects, so each group is frozen by its own recursive call.
  return freeze(
    Object.fromEntries(
      Object.entries(table).map(([name, entry]) => [
        name,
        isMember(entry) ? memberOf(entry) : forwardedMembers(entry, request),
      ]),
    ),
  );
}

function channelFilter(list: readonly string[]): (channel: unknown) => boolean {
  // Without a prototype, names such as `constructor` find nothing. The check for a string comes
  // before the lookup, because an object could turn into a different name each time it is
  // converted.
  const allowed = dictionary<true>();
  for (const channel of list) allowed[channel] = true;
  return (channel) => typeof channel === 'string' && allowed[channel] === true;
}

function genericCalls({
  request,
  send,
  subscribe,
  unsubscribe,
  unsubscribeAll,
}: HostConnection): GenericCalls {
  const mayInvoke = channelFilter(INVOKE_LIST);
  const mayListen = channelFilter(ON_LIST);
  const mayRemoveAll = channelFilter(REMOVE_ALL_LIST);
  const maySend = channelFilter(SEND_LIST);
  return {
    invoke(channel, ...args) {
      if (!mayInvoke(channel)) throw new Error(`Unauthorized IPC invoke channel: ${String(channel)}`);
      return request(channel, ...args) as Promise<never>;
    },
    on(channel, callback) {
      if (!mayListen(channel)) throw new Error(`Unauthorized IPC on channel: ${String(channel)}`);
      return subscribe(channel, callback as () => void);
    },
    off(channel, callback) {
      // Needs no list: it can only end a subscription made with this same callback.
      unsubscribe(channel, callback as () => void);
    },
    removeAllListeners(channel) {
      // Ignores other channels, so that a page cannot end subscriptions here that members such as
      // `onPlayitPingProgress` made.
      if (mayRemoveAll(channel)) unsubscribeAll(channel);
    },
    send(channel, ...args) {
      if (maySend(channel)) send(channel, ...args);
    },
  };
}

/** Asks the host once per window; callers during that request share it. */
function lanAddress(request: HostConnection['request']): HostBridge['getLanIPv4'] {
  // `undefined` means not known yet. `null` means that the host has no address; it is kept like an
  // address and not asked for again.
  let address: string | null | undefined;
  let asking: Promise<string | null> | undefined;
  async function ask(): Promise<string | null> {
    try {
      address = ((await request('get-lan-ipv4')) as string | null | undefined) ?? null;
      return address;
    } finally {
      // Runs after the `await`, hence after `asking` was set below. After a failure `address` is
      // still `undefined`, so the next call sends a new request.
      asking = undefined;
    }
  }
  return async () => {
    if (address !== undefined) return address;
    asking ??= ask();
    return asking;
  };
}

export function createHostBridge(transport: HostTransport): HostBridge {
  const connection = connect(transport);
  const { request, subscribe } = connection;
  const { GET_FORGE_LOADER_VERSIONS, GET_NEOFORGE_LOADER_VERSIONS } = IPC_CHANNELS;

  const loaderVersions = (channel: string) => orFailure<VersionChoices>(request(channel));
  async function gameVersions(
    channel: string,
    derive: (loaders: readonly LoaderVersionEntry[]) => VersionChoice[],
  ): Promise<VersionChoices> {
    const answer = await loaderVersions(channel);
    // Only a success is converted. A failure, whether reported by the host or made by `orFailure`,
    // is returned as it is.
    return answer?.success === true ? { success: true, data: derive(answer.data ?? []) } : answer;
  }

  return freeze({
    ...(forwardedMembers(FORWARDED_MEMBERS, request) as ForwardedMembers),
    platform: transport.platform,
    arch: transport.arch,
    ipc: freeze(genericCalls(connection)),
    clipboard: freeze({
      async writeText(text: string) {
        try {
          return (await request(IPC_CHANNELS.CLIPBOARD_WRITE, text)) as { success: true };
        } catch (error) {
          return { success: false, message: messageOf(error) } as const;
        }
      },
    }),
    files: freeze({ getLocalPath: (file) => transport.filePath(file) } satisfies HostBridge['files']),
    getLanIPv4: lanAddress(request),
    notifyIdleStatus: (idle) => orFailure(request('APP_IDLE_STATUS', { idle })),
    // The wrapper passes on the first argument alone. It is also the callback that the connection
    // knows, so `ipc.off` with the listener finds nothing; only the returned function ends this
    // subscription.
    onPlayitPingProgress: (listener) =>
      subscribe(IPC_CHANNELS.PLAYIT_PING_PROGRESS, (progress) =>
        (listener as (progress: unknown) => void)(progress),
      ),
    getCfModFiles: (modId, options) =>
      request(IPC_CHANNELS.GET_CF_MOD_FILES, { ...(options as object), modId }) as Promise<never>,
    getForgeLoaderVersions: () => loaderVersions(GET_FORGE_LOADER_VERSIONS),
    getNeoForgeLoaderVersions: () => loaderVersions(GET_NEOFORGE_LOADER_VERSIONS),
    // Sends the same request as `getForgeLoaderVersions` and derives the game versions from its
    // answer.
    getForgeGameVersions: () => gameVersions(GET_FORGE_LOADER_VERSIONS, forgeGameVersions),
    getNeoForgeGameVersions: () => gameVersions(GET_NEOFORGE_LOADER_VERSIONS, neoForgeGameVersions),
  } satisfies HostBridge);
}
