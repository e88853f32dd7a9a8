/*
 * Checks how console lines and raw error texts of a failed server setup turn into causes, redacted
 * reports and messages for the user. Most tests are tables, where a row holds an input next to its
 * expected result, so a new console text is covered by adding a row. Everything is imported
 * through the folder's index, not from the single modules. The same strings pass through several
 * stages: they are classified, the matching lines are redacted, and the report combines both with
 * the server's modpack and mods. Only the content report prepares files on disk, in a temporary
 * folder that it removes afterwards.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import {
  buildServerContentProps,
  buildServerErrorProps,
  classifyPrepError,
  classifyServerError,
  findNeededJava,
  getRequiredModsModpackDetails,
  redactPii,
  ServerSetupErrors,
} from '.';

describe('a failed start', () => {
  it.each<[category: string, ...lines: string[]]>([
    [
      'port_conflict',
      '[12:34:56] [Server thread/INFO]: Starting Minecraft server on *:25565',
      '[12:34:56] [Server thread/WARN]: **** FAILED TO BIND TO PORT!',
      '[12:34:56] [Server thread/WARN]: The exception was: java.net.BindException: Address already in use',
    ],
    [
      'out_of_memory',
      'Error occurred during initialization of VM',
      'Could not reserve enough space for 33554432KB object heap',
    ],
    [
      'java_version_mismatch',
      'Error: LinkageError occurred while loading main class net.minecraft.bundler.Main',
      'java.lang.UnsupportedClassVersionError: net/minecraft/bundler/Main has been compiled by a more recent version of the Java Runtime (class file version 65.0)',
    ],
    [
      'java_version_mismatch',
      '[12:34:56] [main/ERROR]: Uncaught exception in thread "main"',
      'java.lang.RuntimeException: An exception occurred when launching the server!',
      'Caused by: java.lang.UnsupportedClassVersionError: a/B has been compiled by a more recent version of Java',
    ],
    [
      'wrong_server_ip',
      '[12:34:56] [Server thread/WARN]: **** FAILED TO BIND TO PORT!',
      'The exception was: java.net.BindException: Cannot assign requested address: bind',
    ],
    [
      'wrong_server_ip',
      '[12:34:56] [Server thread/WARN]: **** FAILED TO BIND TO PORT!',
      "The exception was: java.net.BindException: Can't assign requested address",
    ],
    [
      'wrong_server_ip',
      '[12:34:56] [Server thread/INFO]: Starting Minecraft server on 192.0.2.7:25565',
      '[12:34:56] [Server thread/WARN]: **** FAILED TO BIND TO PORT!',
      'The exception was: java.net.BindException: Die angeforderte Adresse kann nicht zugewiesen werden',
    ],
    [
      'port_conflict',
      '[12:34:56] [Server thread/INFO]: Starting Minecraft server on 192.0.2.7:25565',
      '[12:34:56] [Server thread/WARN]: **** FAILED TO BIND TO PORT!',
      'The exception was: java.net.BindException: Address already in use',
    ],
    [
      'port_conflict',
      '[12:34:56] [Server thread/INFO]: Starting Minecraft server on *:25565',
      '[12:34:56] [Server thread/WARN]: **** FAILED TO BIND TO PORT!',
      'The exception was: java.net.BindException: Die Adresse wird bereits verwendet',
    ],
    [
      'client_mod_error',
      "java.lang.RuntimeException: Could not execute entrypoint stage 'main' due to errors, provided by 'old'!",
      'Caused by: java.lang.IncompatibleClassChangeError: Found interface a.B, but class was expected',
    ],
    ['mod_crash_error', 'java.lang.VerifyError: Bad type on operand stack'],
    [
      'plugin_crash',
      '[12:34:56 WARN]: [Shop] Could not check for an update java.net.UnknownHostException: example.org',
      "[12:34:57 ERROR]: Could not load plugin 'Shop.jar'",
    ],
    ['unknown', 'java.util.NoSuchElementException: Key not found'],
    [
      'mod_missing',
      '[12:34:56] [main/ERROR]: Incompatible mods found!',
      'net.fabricmc.loader.impl.FormattedException: Some of your mods are incompatible with the game or each other!',
      "\t - Mod 'Lanterns' (lanterns) 2.1 requires any version of boats, which is missing!",
    ],
    [
      'mod_missing',
      '[12:34:56] [main/ERROR]: Missing or unsupported mandatory dependencies:',
      "\tMod ID: 'boats', Requested by: 'lanterns', Expected range: '[1.0,)', Actual version: '[MISSING]'",
    ],
    [
      'datapack_error',
      "[12:34:56] [main/WARN]: Failed to load datapacks, can't proceed with server load. You can either fix your datapacks or reset to vanilla with --safeMode",
    ],
    ['java_version_mismatch', 'Error: Could not find or load main class @java9args.txt'],
    ['download_error', 'curl: (22) The requested URL returned error: 404'],
    ['download_error', 'Error: Unable to access jarfile forge-installer.jar'],
    ['java_version_mismatch', 'This mod loader is incompatible with Java 21.'],
    ['java_version_mismatch', 'java.lang.IllegalArgumentException: Unsupported class file major version 65'],
    [
      'java_version_mismatch',
      'Exception in thread "main" java.lang.ClassCastException: class jdk.internal.loader.ClassLoaders$AppClassLoader cannot be cast to class java.net.URLClassLoader',
      '\tat net.minecraftforge.fml.relauncher.ServerLaunchWrapper.run(ServerLaunchWrapper.java:70)',
    ],
    ['permission_denied', 'java.io.FileNotFoundException: /srv/world/level.dat (Permission denied)'],
    ['permission_denied', 'java.io.FileNotFoundException: C:\\srv\\latest.log (Access is denied)'],
    ['permission_denied', 'java.nio.file.AccessDeniedException: /srv/world/level.dat'],
    ['missing_file', 'java.io.FileNotFoundException: /srv/a.json (No such file or directory)'],
    ['unknown', '[12:34:56] [Server thread/INFO]: the world has no blocked paths'],
    [
      'java_version_mismatch',
      'net.fabricmc.loader.impl.FormattedException: Some of your mods are incompatible with the game or each other!',
      "\t - Mod 'Minecraft' (minecraft) 1.21 requires version 21 or later of 'OpenJDK 64-Bit Server VM' (java), but only the wrong version is present: 17!",
    ],
    [
      'port_conflict',
      '[12:34:50] [Forge Version Check/WARN]: Failed to process update information',
      '[12:34:52] [main/INFO]: Loaded 25 blocks from file',
      '[12:34:56] [Server thread/WARN]: **** FAILED TO BIND TO PORT!',
    ],
    [
      'java_option_unknown',
      "Unrecognized VM option 'UseConcMarkSweepGC'",
      'Error: Could not create the Java Virtual Machine.',
    ],
    ['java_version_mismatch', 'Unsupported Java detected (68.0). Only up to Java 21 is supported.'],
    [
      'world_lock',
      'net.minecraft.util.DirectoryLock$LockException: /srv/world/session.lock: already locked (possibly by other Minecraft instance?)',
    ],
    [
      'plugin_crash',
      "[12:34:56] [Server thread/ERROR]: Could not load plugin 'Shop.jar' in folder 'plugins'",
    ],
    [
      'fabric_mod_error',
      '[12:34:56] [main/ERROR]: Some of your mods are incompatible with the game or each other!',
      'net.fabricmc.loader.impl.FormattedException: Some of your mods are incompatible',
    ],
    ['client_mod_error', 'Cannot load class net.minecraft.client.Minecraft in environment type SERVER'],
    [
      'missing_file',
      'O sistema n�o pode encontrar o caminho especificado.',
      '[12:34:56] [main/INFO]: Stopping',
    ],
    [
      'eula_not_accepted',
      '[12:34:56] [main/INFO]: You need to agree to the EULA in order to run the server. Go to eula.txt for more info.',
    ],
    ['unknown', '[12:34:56] [Server thread/INFO]: Preparing spawn area: 83%', 'EACCESS_LEVEL=3'],
    ['unknown'],
  ])('has the cause %s', (category, ...lines) => {
    const info = classifyServerError(lines);
    // The title at the top must be that of the first description, since explain() takes both from
    // the primary cause. The row without any lines also gets here, because explain() falls back to
    // unknown for an empty list.
    expect(info).toMatchObject({ primaryCategory: category, title: info.descriptions[0]?.title });
    // Without an error text, a cause can only come from a console line, so there is one matched
    // line per category. For unknown the lists differ in length: one category, but no line.
    expect(info.matchedLines).toHaveLength(category === 'unknown' ? 0 : info.categories.length);
  });

  // The order of the causes is not simply the order of the lines. The session.lock line is the
  // oldest, yet out_of_memory must come first and become the primary cause.
  it('lists each cause once, certain ones first', () => {
    // One line that shows two causes, memory and plugin, so it appears twice among the matched
    // lines. The outer spaces must be trimmed and the address must go together with its port,
    // while upper and lower case stay as they were, although the search itself runs on a
    // lower-case copy. The later "heap space" also indicates memory but must not replace this
    // line, because the first match per category is kept.
    const both = '  java.lang.OutOfMemoryError while enabling plugin from 10.0.0.7:25565  ';
    const redacted = 'java.lang.OutOfMemoryError while enabling plugin from [REDACTED_IP]';
    expect(classifyServerError(['session.lock', both, 'heap space'])).toEqual({
      categories: ['out_of_memory', 'world_lock', 'plugin_crash'],
      matchedLines: [redacted, 'session.lock', redacted],
      primaryCategory: 'out_of_memory',
      title: 'Not enough memory',
      description: expect.stringContaining('run out of memory'),
      descriptions: [
        { category: 'out_of_memory', title: 'Not enough memory', description: expect.any(String) },
        { category: 'world_lock', title: 'World is locked', description: expect.any(String) },
        { category: 'plugin_crash', title: 'Plugin failed to load', description: expect.any(String) },
      ],
    });
  });

  // The second argument is the error that ended the start. It only decides when the console
  // explains nothing: "Loading" leaves timeout as the cause, whereas "heap space" gives
  // out_of_memory alone, without timeout as a second entry.
  it('is a timeout when no other cause is known', () => {
    const late = 'Server startup timed out';
    expect(classifyServerError(['Loading'], late).categories).toEqual(['timeout']);
    expect(classifyServerError(['heap space'], late).categories).toEqual(['out_of_memory']);
  });

  it('is found quickly in a very long line', () => {
    // 43 characters repeated 50,000 times make a single line of 2,150,000 characters. A regular
    // expression with open gaps could start again at each repeat, whereas matchesSequence() looks
    // for each text only after the end of the previous one.
    const line = 'mod port lock plugin maximum failed fabric '.repeat(50_000);
    const begin = process.cpuUsage(); // other programs do not count
    classifyServerError([line]);
    // "a:b:c" consists of hexadecimal digits and colons like a piece of an IPv6 address, which
    // gives a search for addresses many false starts.
    classifyPrepError([line.replaceAll('mod', 'a:b:c')]);
    // cpuUsage() counts in microseconds and returns the difference when it gets an earlier value.
    // Divided by 1000, the limit is 2000 ms of CPU time for both calls together.
    expect(process.cpuUsage(begin).user / 1000).toBeLessThan(2000);
  });
});

describe('a failed preparation', () => {
  it.each<[categories: string[], rawError: string | undefined, ...lines: string[]]>([
    [['unknown'], undefined],
    [['resource_busy'], "EBUSY: resource busy or locked, unlink 'server.jar'", 'Downloading server'],
    [
      ['mc_server_error'],
      'mc_server POST /create returned 500: EACCES: permission denied, no such file or directory',
    ],
    [
      ['server_already_running'],
      'mc_server POST /create returned 409: Cannot update while server is running',
    ],
    [['download_error'], 'Failed to download server.jar: ENOENT: no such file or directory'],
    [['download_error'], 'Failed to download vanilla-1.21.1 after 3 attempts: The connection broke off'],
    [['download_error'], 'The connection broke off'],
    [['disk_full'], 'Failed to download server.jar: ENOSPC: no space left on device'],
    [['process_terminated'], 'Prepare SSE stream closed before mc_server sent done/error: terminated'],
    [['process_terminated'], 'The stream has ended:\n  terminated\nmore'],
    [['tunnel_creation_failed'], 'Tunnel creation failed: fetch failed'],
    [['download_error'], 'TypeError: fetch failed'],
    [['download_error'], 'Manifest 503'],
    [['download_error'], 'Paper API 503: https://fill.papermc.io/v3/projects/paper'],
    [['version_not_found'], 'Version 1.99 not found in manifest'],
    [['installer_failed'], 'Forge installer exited with code 1'],
    [
      ['download_error', 'installer_failed'],
      'Forge installer exited with code 1: java.net.UnknownHostException: maven.minecraftforge.net',
    ],
    [['permission_denied'], 'The installer failed: EACCES'],
    [['world_not_found'], 'World directory not found at: /srv/worlds/Old'],
    [
      ['curseforge_browser_required'],
      'CF_REQUIRES_BROWSER_RESOLUTION: modpack files missing CDN URLs (fileIds=1)',
    ],
    [['download_error'], 'Java download failed'],
    [['download_error'], 'getaddrinfo ENOTFOUND piston-meta.mojang.com'],
    [['download_error'], 'connect ECONNREFUSED 203.0.113.7:443'],
    [['unknown'], 'connect ECONNREFUSED 127.0.0.1:40123'],
    [
      ['disk_full'],
      'mc_server PUT /properties returned 500: {"error":"ENOSPC: no space left on device, write"}',
    ],
    [['download_error'], 'piston-data.mojang.com sent nothing for 30 s'],
    [['download_error'], "The file's sha1 is 0a1b instead of 2c3d"],
    [['mc_server_error'], 'mc_server exited (code 1) before ready.'],
    [['disk_full', 'missing_file'], 'ENOENT: gone', 'No space left on device'],
  ])('has the causes %j with the error %j', (categories, rawError, ...lines) => {
    const info = classifyPrepError(lines, rawError);
    // Compares the whole list, so an additional cause or another order fails as well, unlike the
    // start table, which only fixes the primary cause.
    expect(info.categories).toEqual(categories);
    // Here the raw error counts as a matched line too: most rows have no console lines at all and
    // still expect one entry per category.
    expect(info.matchedLines).toHaveLength(categories[0] === 'unknown' ? 0 : categories.length);
    expect(info.title).not.toBe('');
  });
});

// The rows mark the limits of what counts as an address. An IPv4 address loses its port as well,
// while the port after a bracketed IPv6 address stays. [beef] and [abc] are hexadecimal but have
// no colon, 1.21.4 has only three numbers, 999 exceeds 255 and 01 has a leading zero, so all of
// these remain. An xuid of 16 digits is replaced, one of 9 digits is not.
it.each([
  ['/192.168.0.7:51234 lost connection', '/[REDACTED_IP] lost connection'],
  ['from [2001:db8::7]:25565, [beef] and [abc]', 'from [REDACTED_IP]:25565, [beef] and [abc]'],
  ['fe80::1 2001:db8:0:0:0:0:0:7 ::', '[REDACTED_IP] [REDACTED_IP] [REDACTED_IP]'],
  [
    '[12:34:56] 1.21.4, 999.1.1.1, std::string, /::1, 01.2.3.4',
    '[REDACTED_IP] 1.21.4, 999.1.1.1, std::string, /::1, 01.2.3.4',
  ],
  ['Player connected: A, xuid: 2535412345678901', 'Player connected: A, xuid: [REDACTED_XUID]'],
  ['xuid: 123456789', 'xuid: 123456789'],
])('redacts the console line %s to %s', (line, redacted) => {
  expect(redactPii(line)).toBe(redacted);
});

it('reports the content of a server without personal data of players', async () => {
  const serverPath = await mkdtemp(join(tmpdir(), 'vezorivarive-content-'));
  // Registered before anything is written, so the folder also disappears when a later expectation
  // fails.
  onTestFinished(() => rm(serverPath, { recursive: true }));
  // The recursive option also creates the mods folder itself, which the files written next need.
  await mkdir(join(serverPath, 'mods/disabled.jar'), { recursive: true });
  // The upper-case ending checks that getModNames() ignores case and still cuts off exactly four
  // characters, giving "Lithium". The text file must be left out.
  for (const name of ['Lithium.JAR', 'notes.txt']) await writeFile(join(serverPath, 'mods', name), '');
  // Deliberately untidy values: "Modpack" and "Modrinth" must be recognised in any case, and " Sky
  // " must be trimmed and preferred to fileName.
  const pack = {
    type: 'Modpack',
    source: 'Modrinth',
    id: '1',
    name: ' Sky ',
    fileName: 'sky.mrpack',
    projectId: 'p',
  };
  // This row comes first in the list but must not be taken as the server's modpack. No row has the
  // scope "server", so the first one that is not "client" is chosen, which is the plain pack. The
  // client row only supplies clientFileId, here "7".
  const client = { ...pack, modScope: 'client' as const, fileID: '7' };
  const server = {
    id: 'a',
    name: 'A',
    serverPath,
    serverType: 'fabric' as const,
    required_mods: [client, pack],
  };

  // toEqual() ignores undefined fields, so versionId, versionName and iconUrl may be present
  // without a value.
  expect(getRequiredModsModpackDetails(server.required_mods)).toEqual({
    source: 'modrinth',
    projectId: 'p',
    clientFileId: '7',
    name: 'Sky',
  });
  // A single object instead of an array counts as an empty list, even if it describes a modpack.
  expect(getRequiredModsModpackDetails({ type: 'modpack' })).toBeUndefined();
  const rawError = 'No answer from 10.0.0.7';
  // No cause is found, so error_matched_lines holds the console lines themselves, redacted and
  // joined by a line break, with the space before "b" kept. There is no plugins field, because a
  // fabric server has mods as its content.
  expect(await buildServerErrorProps({ server, logLines: ['Hello 10.0.0.8', ' b'], rawError })).toEqual({
    error_categories: ['unknown'],
    error_matched_lines: 'Hello [REDACTED_IP]\n b',
    raw_error: 'No answer from [REDACTED_IP]',
    modpack_name: 'Sky',
    mods: expect.arrayContaining(['Lithium']),
  });
  // The missing folder makes readdir() fail, which counts as having no mods, and empty fields are
  // left out instead of being reported as empty lists.
  expect(await buildServerContentProps({ serverType: 'forge', serverPath: '/nowhere' })).toEqual({});
});

describe('the message for the user', () => {
  it('shortens a long reason', () => {
    // One character more than the 280 that the user sees. The expected slice(1) is thus 280
    // characters long and followed by an ellipsis, while the technical message keeps all 281.
    const reason = 'x'.repeat(281);
    const error = ServerSetupErrors.serverPreparationFailed(
      { phase: 'OTHER', serverId: 'a' },
      new Error(reason),
    );
    expect(error).toEqual({
      type: 'SERVER/SERVER_PREPARATION_FAILED',
      message: `Server preparation failed: ${reason}`,
      userMessage: `Failed to prepare server files: ${reason.slice(1)}…`,
      context: { operation: 'SERVER_SETUP', phase: 'OTHER', serverId: 'a' },
      retryable: true,
      cause: new Error(reason),
    });
  });

  // Each error is built with few or no details, and its texts must still make sense: a missing
  // amount of RAM reads as 0MB, and a missing reason gives way to advice. The errors are created
  // while the table is being built, so a factory that throws breaks the loading of the tests and
  // not just its own row.
  it.each([
    [
      ServerSetupErrors.serverPreparationFailed({}),
      'Server preparation failed: ',
      /check your configuration/,
    ],
    [ServerSetupErrors.serverStartFailed({}, 'Late'), 'Server startup failed: Late', /check the logs/],
    [ServerSetupErrors.invalidRamAmount({}), 'Invalid RAM amount: 0MB', /at least 512MB/],
    [ServerSetupErrors.log4jPatchFailed({}), 'Failed to download Log4j patch file', /security patches/],
    [
      ServerSetupErrors.jarDownloadFailed({ version: '1.21' }),
      'Failed to download server JAR for server version 1.21',
      /internet connection/,
    ],
  ])('is complete even without details', (error, message, userMessage) => {
    expect(error.message).toBe(message);
    expect(error.userMessage).toMatch(userMessage);
  });
});

// The result is the Java version to install, not just a number from the text. Class file version
// 61 belongs to Java 17, as 61 - 44 = 17, and a demand for Java 16 also gives 17. In "Only up to
// Java 21" the upper limit counts, not the detected 68.0. The last row expects nothing, although
// the same text is classified as java_version_mismatch above: it names the version of a class file
// that could not be read, not a Java version that is asked for.
it.each<[major: number | undefined, ...lines: string[]]>([
  [17, 'Error: Could not find or load main class @java9args.txt'],
  [
    17,
    'has been compiled by a more recent version of the Java Runtime (class file version 61.0), this version',
  ],
  [21, 'Minecraft 1.21 requires Java 21 - found Java 17'],
  [17, 'You need Java 16 or above to run this server', 'the last line'],
  [
    21,
    "requires version 21 or later of 'OpenJDK 64-Bit Server VM' (java), but only the wrong version is present",
  ],
  [21, 'Minecraft needs Java 17', 'Unsupported Java detected (68.0). Only up to Java 21 is supported.'],
  [undefined, 'java.lang.IllegalArgumentException: Unsupported class file major version 65'],
])('the console asks for Java %s: %s', (java, ...lines) => {
  expect(findNeededJava(lines)).toBe(java);
});
