/*
 * Turns launch options into a running game, in steps that share one mutable `Launch`. A step reads
 * what earlier ones stored there, so their order matters: `openSession` comes before `checkAccess`
 * and `writeSignIn`, and `prepareMods` sets the folder that the address, narrator, loader and
 * start steps use. `startGame` comes after them all and combines the results into the launcher's
 * arguments. Steps report a failure by throwing, and those that may wait long take the signal that
 * cancels the launch.
 */
import { readFile } from 'node:fs/promises';
import { totalmem } from 'node:os';
import { join } from 'node:path';
import { abortable, throwIfAborted, timeLimit } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { javaProgram } from '#node/java-program';
import { replaceFile } from '#node/safe-file';
import { findJavaCompatibility, runsWithJavaFrom } from '#shared/rules/java-compatibility';
import { loaderAmong } from '#shared/rules/server-kinds';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import type { StoredServer } from '#shared/types/server-record';
import { alignRequiredModsCfClientPack } from '../../content/installed';
import { backendClient, storedSession } from '../../online/backend';
import { downloadAndInstallJava, getInstalledJavaPath } from '../../servers/java';
import { readServerList } from '../../servers/list';
import { getCachedServerStatus, getRunningGame, withRunningGameFields } from '../../servers/live';
import { getCachedServerProperties, refreshServerProperties } from '../../servers/properties';
import { isServerActive } from '../../servers/running';
import { fetchLoaderVersions, getRequiredJavaMajor } from '../../servers/versions';
import { getActiveLaunchSession, type LaunchSession } from '../accounts';
import {
  canJoinPeers,
  jarsIn,
  type ModsWanted,
  prepareP2PMod,
  readPackRecord,
  validateClientMods,
} from '../instances';
import { checkLocalLists, checkWhitelistAndBanlist, isBackendId, type Refusal } from './access';
import { type AccountFile, writePortableMCMsaDb } from './account-file';
import {
  fullLoaderVersion,
  heapFor,
  isForgeLike,
  type JoinAddress,
  launcherArguments,
  loaderVersionOf,
  localAddressOf,
  type PeerAddresses,
  parseJoinAddress,
  peerArguments,
} from './command-line';
import { Game, type GameStart } from './game';
import { prepareInstanceDir } from './instance-folder';
import { getPortableMCPath } from './program';

/** The server's owner has banned the player, or not added them to the whitelist. */
export class AccessDenied extends FailureError<'playerBanned' | 'playerNotWhitelisted'> {
  /**
   * Carries the player and the server id because the answer to the window names both when the
   * player is not whitelisted.
   */
  constructor(
    readonly refusal: Refusal,
    readonly serverId: string,
    readonly player: LaunchSession,
  ) {
    super(refusal === 'BANNED' ? 'playerBanned' : 'playerNotWhitelisted');
  }
}

/** A launch of the game. Each step adds what it has found out. */
export class Launch {
  /** Set by the step that installs the mods. */
  instanceDir = '';
  readonly wanted: ModsWanted;
  program = '';
  /**
   * Stays undefined for a guest, who therefore skips the access check and gets no account file.
   */
  session: LaunchSession | undefined;
  /**
   * Stays undefined when the game connects directly through `peerArguments`, or when there is no
   * address to join.
   */
  join: JoinAddress | undefined;
  peerArguments: readonly string[] = [];
  loaderVersion: string | undefined;
  javaPath: string | undefined;
  accountFile: AccountFile | undefined;
  /**
   * Set as soon as the launcher runs, before the game has started, so that `endGame` can also end
   * a launcher that is still downloading.
   */
  game: Game | undefined;

  constructor(
    readonly options: ClientLaunchOptions,
    readonly onStage: OnStage,
    readonly onText: GameStart['onText'],
  ) {
    // A missing version or loader becomes an empty string, which `findLauncher` rejects.
    const { mcVersion = '', loader = '', serverName } = options;
    this.wanted = { serverName: serverName || 'Minecraft', gameVersion: mcVersion.trim(), loader };
  }
}

/**
 * Checks the version and the loader before it looks for the program. A version starts with a
 * digit, ends with a letter, digit or underscore and has at most 64 characters: `24w14a` passes,
 * `latest` and an empty text do not. Loader names must match exactly, in lower case.
 */
export async function findLauncher(launch: Launch): Promise<void> {
  const { gameVersion, loader, serverName } = launch.wanted;
  // Some snapshots have spaces in their names.
  const isVersion = /^\d(?:[\w. -]{0,62}\w)?$/.test(gameVersion);
  const isClear = isVersion && /^(?:vanilla|fabric|forge|neoforge|quilt)$/.test(loader);
  if (!isClear) throw new FailureError('gameVersionUnclear', { server: serverName });
  launch.program = await getPortableMCPath();
}

export async function openSession(launch: Launch, signal: AbortSignal): Promise<void> {
  if (!launch.options.guest) launch.session = await getActiveLaunchSession(signal);
}

/**
 * Without a server id or a session there is nothing to check, and the launch goes on.
 */
export async function checkAccess({ options, session }: Launch, signal: AbortSignal): Promise<void> {
  const serverId = options.supabaseServerId?.trim() || options.serverId;
  if (!serverId || !session) return;
  const own = await findLocalServer(options);
  // The local lists decide only while the server runs on this computer. A stopped copy does not
  // count, because another member may be hosting the world.
  const refusal =
    own && isServerActive(own.id)
      ? await abortable(checkLocalLists(own, session), signal)
      : await checkWhitelistAndBanlist(serverId, session, signal);
  if (refusal) throw new AccessDenied(refusal, serverId, session);
}

/**
 * The server, if it belongs to this computer. Several users of this computer may have a copy of the same shared world:
 * the running copy counts, or else that of the signed-in user.
 */
async function findLocalServer({
  supabaseServerId,
  serverId,
}: ClientLaunchOptions): Promise<StoredServer | undefined> {
  const servers = await readServerList();
  // A match by local id wins over all copies that share a cloud id.
  const named = servers.find(({ id }) => id === serverId);
  // `serverId` may itself be a cloud id, so it is used when no separate one is given.
  const cloudServerId = supabaseServerId?.trim() || serverId?.trim();
  if (named || !cloudServerId) return named;
  const copies = servers.filter(({ supabaseLocalServerId }) => supabaseLocalServerId === cloudServerId);
  // With no copy this returns undefined, and with one there is nothing to choose, so the session
  // is read only for two or more.
  if (copies.length < 2) return copies[0];
  const userId = (await storedSession())?.user.id;
  return (
    copies.find(({ id }) => isServerActive(id)) ??
    copies.find(({ supabaseUserId }) => supabaseUserId === userId) ??
    copies[0]
  );
}

/**
 * The options for joining a running server of this computer. They are taken from the running game, because
 * the server's record may have changed since its start.
 */
export async function getCurrentOptions(options: ClientLaunchOptions): Promise<ClientLaunchOptions> {
  const id = (await findLocalServer(options))?.id ?? '';
  const game = getRunningGame(id);
  if (!game) return options;
  const { version, serverType, required_mods } = game.fields;
  // The version comes from the live status, then from the start of the game, then from the
  // options. The required mods have no such fallback: those of the running game replace the given
  // ones.
  return {
    ...options,
    mcVersion: getCachedServerStatus(id)?.version ?? version ?? options.mcVersion,
    loader: loaderAmong(serverType) ?? options.loader,
    requiredMods: required_mods,
  };
}

export async function prepareMods(launch: Launch, signal: AbortSignal): Promise<void> {
  const { options, wanted, onStage } = launch;
  const { id, serverPath } = (await findLocalServer(options)) ?? {};
  // This may be the folder's old name while a game still uses it, so later steps must take the
  // path from `launch.instanceDir` and not derive it again.
  const instanceDir = await prepareInstanceDir(options, id);
  // The step before takes no signal, so a cancellation during it is noticed here, before mods are
  // changed.
  throwIfAborted(signal);
  launch.instanceDir = instanceDir;
  const rows = Array.isArray(options.requiredMods) ? options.requiredMods : [];
  const mods = await alignRequiredModsCfClientPack(rows, signal);
  await validateClientMods({ ...wanted, ...mods, serverPath, instanceDir }, onStage, signal);
}

async function readFriendAddresses(
  id: string | undefined,
  signal: AbortSignal,
): Promise<PeerAddresses | undefined> {
  // An id that is not from the backend gets no client, so no query is sent and the result is
  // undefined.
  const client = isBackendId(id) ? await backendClient() : undefined;
  const timeout = timeLimit(5000, signal);
  const answer = await client?.from('servers_p2p_info').select('*').eq('id', id).abortSignal(timeout);
  // A failed query only causes a warning, since the caller can still use the server's address.
  if (answer?.error) console.warn('[LaunchClient] Error fetching P2P info:', answer.error.message);
  return answer?.data?.[0];
}

/**
 * Prepares a direct connection to a friend's computer. Returns false when that is impossible and the
 * server's address must be used.
 */
async function prepareDirectConnection(launch: Launch, signal: AbortSignal): Promise<boolean> {
  // `1.21` and `1.21.4` pass, while `1.20.1`, `1.210` and `1.21-rc1` do not.
  const { options, instanceDir, wanted } = launch;
  // The mod for direct connections supports only 1.21 and its updates.
  if (!/^1\.21(?:\.|$)/.test(wanted.gameVersion) || !canJoinPeers(wanted.loader)) return false;
  try {
    const addresses = await readFriendAddresses(options.supabaseServerId?.trim() || options.serverId, signal);
    const given = addresses ? peerArguments(addresses, options.serverAddress) : [];
    if (given.length === 0) return false;
    // The arguments are stored only after the mod is in place. If this throws, `peerArguments`
    // stays empty and the game starts without them.
    await prepareP2PMod(instanceDir, wanted, signal);
    launch.peerArguments = given;
    return true;
  } catch (error) {
    // A cancellation also lands here and must end the launch. Other errors, such as the time limit
    // of the query, lead to the fallback.
    throwIfAborted(signal);
    console.warn(
      '[LaunchClient] Failed to prepare P2P mod or apply args, falling back to non-P2P:',
      messageOf(error),
    );
    return false;
  }
}

/**
 * Chooses the address to join. A server that runs on this computer is joined locally; if another member
 * hosts its world, the published address is used.
 */
export async function chooseAddress(launch: Launch, signal: AbortSignal): Promise<void> {
  const { options, wanted } = launch;
  const address = options.serverAddress?.trim();
  const own = await findLocalServer(options);
  // A stopped server of this computer that has a published address is not joined locally, but goes
  // on to the direct connection or that address.
  if (own && (isServerActive(own.id) || !address)) {
    const { id, serverPath } = own;
    // A server that has not been read yet has no cached properties, so they are loaded before the
    // local address is built from them.
    if (serverPath && !getCachedServerProperties(id)) {
      await abortable(refreshServerProperties({ id, serverPath }), signal);
    }
    // The properties of the running game come first, because the stored ones may have changed
    // since its start.
    launch.join = localAddressOf(getRunningGame(id)?.properties ?? getCachedServerProperties(id));
    return;
  }
  // A direct connection is tried first, even when there is an address. If neither is available,
  // `join` stays undefined and the game starts without joining.
  if ((await prepareDirectConnection(launch, signal)) || !address) return;
  launch.join = parseJoinAddress(address);
  if (!launch.join) throw new FailureError('joinAddressUnclear', { address, server: wanted.serverName });
}

/** Switches off the narrator, which otherwise reads the menus aloud in each new instance. */
export async function ensureNarratorDisabled({ instanceDir }: Pick<Launch, 'instanceDir'>): Promise<void> {
  const path = join(instanceDir, 'options.txt');
  // A new instance has no options file yet, so undefined stands for a missing file. Other read
  // errors must not lead to overwriting the player's settings.
  const text = await readFile(path, 'utf8').catch((error) => {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  });
  if (text === undefined) return replaceFile(path, 'narrator:0\n');
  const lines = text.split('\n');
  const index = lines.findIndex((line) => line.startsWith('narrator:'));
  // `trimEnd` ignores the carriage return of Windows line endings. Without a narrator line the
  // index is -1, the lookup gives undefined and the line is added below.
  if (lines[index]?.trimEnd() === 'narrator:0') return;
  // A text that ends with a line break splits into a last empty element. The new line goes before
  // it, so `a\n` becomes `a\nnarrator:0\n` and the final line break is kept.
  if (index >= 0) lines[index] = 'narrator:0';
  else lines.splice(lines.at(-1) === '' ? -1 : lines.length, 0, 'narrator:0');
  await replaceFile(path, lines.join('\n'));
}

/** Uses the loader version of the server or modpack, because mods may not work with a newer one. */
export async function chooseLoader(launch: Launch, signal: AbortSignal): Promise<void> {
  const { options, instanceDir } = launch;
  const { gameVersion, loader } = launch.wanted;
  // Both records lie in the instance folder, so the mods must be installed before this step.
  const [mrpack, manifest] = await Promise.all([
    readPackRecord(instanceDir, 'modrinth.index.json'),
    readPackRecord(instanceDir, 'manifest.json'),
  ]);
  const ofPack = loaderVersionOf({ mrpack, manifest }, loader);
  if (!isForgeLike(loader)) {
    launch.loaderVersion = ofPack;
    return;
  }
  const own = await findLocalServer(options);
  // The server's own version wins over the pack's, and an empty one counts as missing.
  const named = (own && withRunningGameFields(own).loaderVersion) || ofPack;
  const choose = (versions: readonly string[]) => fullLoaderVersion(loader, gameVersion, named, versions);
  // The first attempt uses an empty list, so that the versions are fetched only when the named
  // version does not settle the choice.
  launch.loaderVersion = choose([]) ?? choose(await abortable(fetchLoaderVersions(loader), signal));
}

/** The major Java versions that can run the game, best first. */
async function getJavaVersionsFor(
  { gameVersion, loader }: ModsWanted,
  signal: AbortSignal,
): Promise<readonly number[]> {
  // With a loader, majors 8, 17 and 21 are tried as 21, 17, 8. Without one, only the first of the
  // list remains.
  const majors = findJavaCompatibility(gameVersion, loader)?.works_with;
  // Old games without a loader work well only with the Java version they were made for.
  if (majors) return loader === 'vanilla' ? majors.slice(0, 1) : majors.toSorted((a, b) => b - a);
  // For a game version without a known rule, the required major is looked up, with 21 as the
  // default.
  return runsWithJavaFrom((await abortable(getRequiredJavaMajor(gameVersion), signal)) ?? 21).works_with;
}

/** Finds a Java runtime for this game version, and installs one if necessary. */
export async function findJava(launch: Launch, signal: AbortSignal): Promise<void> {
  const majors = await getJavaVersionsFor(launch.wanted, signal);
  // An installed runtime that is lower in the list is preferred to a download: for 21 and 17 with
  // only 17 installed, 17 is used.
  for (const major of majors) {
    launch.javaPath = await abortable(getInstalledJavaPath(major), signal);
    if (launch.javaPath) return;
  }
  // Nothing suitable is installed, so the best major is downloaded.
  launch.javaPath = await abortable(downloadAndInstallJava(majors[0] ?? 21, launch.onStage), signal);
}

export async function writeSignIn(launch: Launch): Promise<void> {
  if (launch.session) launch.accountFile = await writePortableMCMsaDb(launch.session);
}

/**
 * Does nothing when no account file was written, as for a guest.
 */
export const removeSignIn = async ({ accountFile }: Launch): Promise<void> => accountFile?.remove();

export async function startGame(launch: Launch, signal: AbortSignal): Promise<void> {
  const { options, wanted, instanceDir, program, session, accountFile, onText } = launch;
  const jars = await jarsIn(join(instanceDir, 'mods'));
  throwIfAborted(signal);
  // The memory size is converted from bytes to MiB, so 16 GiB arrives as 16384. The heap also
  // depends on the number of mod files, which is why they are counted after the installation. The
  // account is passed only if both its file and the session exist.
  const args = launcherArguments({
    ...wanted,
    ...heapFor(options, jars.length, Math.round(totalmem() / 2 ** 20)),
    loaderVersion: launch.loaderVersion,
    instanceDir,
    javaPath: launch.javaPath && javaProgram(launch.javaPath),
    account: accountFile && session && { file: accountFile.path, uuid: session.uuid },
    join: launch.join,
    peerArguments: launch.peerArguments,
  });
  launch.onStage(stageOf('fetchingGame', { version: wanted.gameVersion }));
  // The access token is handed over as a secret, so that it is replaced in each text before
  // `onText` gets it.
  launch.game = await Game.start({
    program,
    args,
    instanceDir,
    secrets: session ? [session.accessToken] : [],
    onText,
  });
  // Cancelling ends only this wait. The launcher keeps running until `endGame` ends it.
  await abortable(launch.game.untilLaunched(), signal);
}

export const endGame = async ({ game }: Launch): Promise<void> => game?.end();
