/*
 * Joins the per-family channel types into three maps, one each for requests, events and messages,
 * and derives from them the types that callers use. Families keyed by table constant are first
 * merged, then `Named` swaps each key for its channel string, and families that already use
 * channel strings are added. Channel names, arguments and answers are then read off by indexing,
 * so `host-bridge.ts` follows a change in a family without edits of its own. Everything here is
 * erased on compilation, so none of it checks a value at runtime.
 */
import type {
  HostCoreEvents,
  HostCoreMessages,
  HostCorePlainEvents,
  HostCorePlainMessages,
  HostCorePlainRequests,
  HostCoreRequests,
} from '../contract/app/core';
import type { DiagnosticsRequests } from '../contract/app/diagnostics';
import type { EngagementMessages, EngagementRequests } from '../contract/app/engagement';
import type { ProductStatusRequests } from '../contract/app/product-status';
import type { SystemInfoPlainRequests, SystemInfoRequests } from '../contract/app/system-info';
import type { UpdatePlainEvents, UpdatePlainRequests, UpdateRequests } from '../contract/app/updates';
import type { CurseForgeEvents, CurseForgeRequests } from '../contract/content/curseforge';
import type { InstalledContentRequests } from '../contract/content/installed';
import type { JarRequests } from '../contract/content/jars';
import type { ModrinthEvents, ModrinthRequests } from '../contract/content/modrinth';
import type { PackPlainRequests, PackRequests } from '../contract/content/packs';
import type { PluginRequests } from '../contract/content/plugins';
import type { McAccountEvents, McAccountRequests } from '../contract/game/accounts';
import type { ClientLaunchEvents, ClientLaunchRequests } from '../contract/game/launch';
import type { GeyserConfigRequests } from '../contract/network/geyser';
import type { LatencyEvents, LatencyRequests } from '../contract/network/latency';
import type {
  ReachabilityEvents,
  ReachabilityPlainRequests,
  ReachabilityRequests,
} from '../contract/network/reachability';
import type { TunnelEvents, TunnelRequests } from '../contract/network/tunnels';
import type { VoiceChatRequests } from '../contract/network/voice-chat';
import type { AccountEvents, AccountMessages, AccountRequests } from '../contract/online/account';
import type {
  BackendDataEvents,
  BackendDataPlainRequests,
  BackendDataRequests,
} from '../contract/online/data';
import type { SharedWorldEvents, SharedWorldRequests } from '../contract/online/shared-worlds';
import type { SocialEvents, SocialPlainRequests, SocialRequests } from '../contract/online/social';
import type { BackupEvents, BackupRequests } from '../contract/servers/backups';
import type { CreationEvents, CreationRequests } from '../contract/servers/creation';
import type { ServerFilesPlainEvents, ServerFilesRequests } from '../contract/servers/files';
import type { JavaEvents, JavaRequests } from '../contract/servers/java';
import type { ServerListEvents, ServerListRequests } from '../contract/servers/list';
import type { ServerLiveEvents, ServerLiveRequests } from '../contract/servers/live';
import type { ServerLogsRequests } from '../contract/servers/logs';
import type { PlayerRequests } from '../contract/servers/players';
import type { ResourcePackEvents, ResourcePackRequests } from '../contract/servers/resource-packs';
import type { ServerRunEvents, ServerRunRequests } from '../contract/servers/running';
import type { TaskPlainEvents, TaskPlainMessages, TaskRequests } from '../contract/servers/tasks';
import type { VersionRequests } from '../contract/servers/versions';
import type { WorldRequests } from '../contract/servers/worlds';
import type { IPC_CHANNELS } from './ipc-channels';

/*
 * The types of all messages between window and host. Each family defines its channels in a file of `../contract` and
 * adds them here: by key for channels of the table, by name for the few others. `handle`, `listen` and `sendToWindow`
 * in the host and `hostBridge` in the window are checked against them. `hostBridge` offers more requests than the
 * application's own pages use.
 */
interface RequestsByKey
  extends AccountRequests,
    BackendDataRequests,
    BackupRequests,
    ClientLaunchRequests,
    CreationRequests,
    CurseForgeRequests,
    DiagnosticsRequests,
    EngagementRequests,
    GeyserConfigRequests,
    HostCoreRequests,
    InstalledContentRequests,
    JarRequests,
    JavaRequests,
    LatencyRequests,
    McAccountRequests,
    ModrinthRequests,
    PackRequests,
    PlayerRequests,
    PluginRequests,
    ProductStatusRequests,
    ReachabilityRequests,
    ResourcePackRequests,
    ServerFilesRequests,
    ServerLiveRequests,
    ServerLogsRequests,
    ServerRunRequests,
    ServerListRequests,
    SharedWorldRequests,
    SocialRequests,
    SystemInfoRequests,
    TaskRequests,
    TunnelRequests,
    UpdateRequests,
    VersionRequests,
    VoiceChatRequests,
    WorldRequests {}
/**
 * Each value is the tuple of arguments that a listener receives, since `GenericCalls.on` spreads
 * it as the callback's parameters. Two families may share a key only with identical types;
 * otherwise the `extends` list does not compile.
 */
interface EventsByKey
  extends AccountEvents,
    BackendDataEvents,
    BackupEvents,
    ClientLaunchEvents,
    CreationEvents,
    CurseForgeEvents,
    HostCoreEvents,
    JavaEvents,
    LatencyEvents,
    McAccountEvents,
    ModrinthEvents,
    ReachabilityEvents,
    ResourcePackEvents,
    ServerLiveEvents,
    ServerRunEvents,
    ServerListEvents,
    SharedWorldEvents,
    SocialEvents,
    TunnelEvents {}
/**
 * Values are plain argument tuples without an answer, because `send` returns nothing to wait for.
 */
interface MessagesByKey extends AccountMessages, EngagementMessages, HostCoreMessages {}

/**
 * With a table `{ SAVE: 'save-it' }`, a family's `{ SAVE: X }` becomes `{ 'save-it': X }`. This
 * needs literal types in the table: were its values plain `string`, the separate names would be
 * lost.
 */
type Named<ByKey> = {
  /**
   * The intersection lets a key that the table lacks compile, but it becomes `never` and the entry
   * drops out without an error here. The mistake shows only where the channel is used. Two keys
   * with the same channel string would merge into a union of both types; the test of the table
   * rules out such duplicates.
   */
  [Key in keyof ByKey as (typeof IPC_CHANNELS)[Key & keyof typeof IPC_CHANNELS]]: ByKey[Key];
};

/**
 * Not exported: other modules reach it through `RequestChannel`, `RequestArgs` and
 * `RequestAnswer`. Each entry needs both `args` and `answer`, or those two lookups fail to
 * compile.
 */
interface RequestContract
  extends Named<RequestsByKey>,
    BackendDataPlainRequests,
    HostCorePlainRequests,
    PackPlainRequests,
    ReachabilityPlainRequests,
    SocialPlainRequests,
    SystemInfoPlainRequests,
    UpdatePlainRequests {}
/**
 * Exported, unlike the request map, because listeners index it directly for their payload.
 */
export interface EventContract
  extends Named<EventsByKey>,
    HostCorePlainEvents,
    ServerFilesPlainEvents,
    TaskPlainEvents,
    UpdatePlainEvents {}
export interface MessageContract extends Named<MessagesByKey>, HostCorePlainMessages, TaskPlainMessages {}

/**
 * `host-bridge.ts` intersects this with its list of allowed channels, so `invoke` accepts a name
 * only when it is in both.
 */
export type RequestChannel = keyof RequestContract;
export type EventChannel = keyof EventContract;
export type MessageChannel = keyof MessageContract;

/**
 * A tuple, spread as the parameters of a call. For a union of channels it gives the union of their
 * tuples and no longer ties arguments to a channel, so keep `Channel` generic in wrappers.
 */
export type RequestArgs<Channel extends RequestChannel> = RequestContract[Channel]['args'];
/**
 * The bare answer; callers such as `invoke` add the `Promise` themselves.
 */
export type RequestAnswer<Channel extends RequestChannel> = RequestContract[Channel]['answer'];
