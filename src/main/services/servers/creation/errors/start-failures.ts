import type { ServerErrorInfo } from '#shared/types/server-error-info';
import { classifierFor, type Descriptions, explain, type Patterns } from './classification';

/** What the player reads about a server that did not start. */
const ERROR_DESCRIPTIONS = {
  port_conflict: {
    title: 'Port already in use',
    description:
      'Another application appears to be using the port this server needs. Try changing the server port in settings or closing the conflicting application.',
  },
  out_of_memory: {
    title: 'Not enough memory',
    description:
      'The server may have run out of memory, or more RAM was allocated than this machine can provide. Try reducing the RAM allocation in server settings.',
  },
  java_version_mismatch: {
    title: 'Wrong Java version',
    description:
      'The installed Java version may not be compatible with this server. Check the Java version requirement for your Minecraft version in server settings.',
  },
  world_lock: {
    title: 'World is locked',
    description:
      'The world appears to be locked by another process. Make sure no other server instance or Minecraft client is using this world, then try again.',
  },
  plugin_crash: {
    title: 'Plugin failed to load',
    description:
      'One or more plugins may have crashed on startup. Check the console output to see which plugin caused the issue, then try removing or updating it.',
  },
  fabric_mod_error: {
    title: 'Mod loading error (Fabric)',
    description:
      'Fabric could not load one or more mods. A mod may be incompatible with your Minecraft version or with another installed mod — check the console output for the mod named in the error.',
  },
  forge_mod_error: {
    title: 'Mod loading error (Forge)',
    description:
      'Forge could not load one or more mods. A mod may be incompatible with your Minecraft or Forge version — check the console output for the mod named in the error.',
  },
  mod_conflict_error: {
    title: 'Mod conflict',
    description:
      'Two or more mods appear to be incompatible with each other. Check the console output to identify the conflicting mods, then try removing one of them.',
  },
  mod_crash_error: {
    title: 'Server crashed on startup',
    description:
      'The server crashed during launch. This is often caused by a broken or incompatible mod — try removing recently added mods and starting again.',
  },
  client_mod_error: {
    title: 'Client-only mod on server',
    description:
      'One or more installed mods appear to be client-only and cannot run on a dedicated server. Remove the mod named in the console output from the server’s mods folder.',
  },
  minecraft_crash_report: {
    title: 'Minecraft crash',
    description:
      'Minecraft generated a crash report. Check the crash-reports folder in your server directory for details on what went wrong.',
  },
  missing_file: {
    title: 'Missing file',
    description:
      'A required file may be missing — the server jar or a critical library may not have downloaded correctly. Try running setup again.',
  },
  java_not_found: {
    title: 'Java not found',
    description:
      'Java could not be found at the configured path. Try updating the Java path in server settings.',
  },
  permission_denied: {
    title: 'Permission denied',
    description:
      'The server was blocked from accessing a required file or directory. This can be caused by antivirus software or folder permissions — try running the app as administrator or excluding the server folder from antivirus scans.',
  },
  invalid_path: {
    title: 'Invalid server path',
    description:
      'The server directory path contains characters (like ! or +) that are not supported. Move the server to a different folder and try again.',
  },
  download_error: {
    title: 'Download failed',
    description: 'A required file failed to download. Check your internet connection and try again.',
  },
  unsupported_mc_version: {
    title: 'Unsupported Minecraft version',
    description:
      'This Minecraft version may not be supported by the selected mod loader. Try a different loader or Minecraft version.',
  },
  eula_not_accepted: {
    title: 'EULA not accepted',
    description:
      'The Minecraft End User License Agreement has not been accepted, so the server cannot start. Try running setup again to regenerate the eula file.',
  },
  timeout: {
    title: 'Startup timed out',
    description:
      'The server took too long to start. This can happen on slower machines or with large modpacks — try starting the server again.',
  },
  unknown: {
    title: 'Unknown error',
    description:
      "We couldn't determine why the server failed to start. Check the console output above for more information.",
  },
} satisfies Descriptions<string>;

type StartFailure = keyof typeof ERROR_DESCRIPTIONS;

const SERVER_LOG_ERROR_PATTERNS: Patterns<StartFailure> = [
  [
    'port_conflict',
    [
      'bind to port',
      'address already in use',
      'EADDRINUSE',
      'port … in use',
      'port … busy',
      'port … is already used by',
      'failed to bind',
    ],
  ],
  [
    'out_of_memory',
    [
      'OutOfMemoryError',
      'out of memory',
      'GC overhead',
      'heap space',
      'Cannot allocate memory',
      'java.lang.OutOfMemory',
      'StackOverflowError',
      'Invalid initial heap size',
      'Invalid maximum heap size',
      'initial heap size … larger',
      'heap size … maximum',
      'maximum … heap size',
      'Could not create the Java Virtual Machine',
      'Error occurred during initialization of VM',
      'exceeds the maximum representable size',
      'insufficient memory for the Java',
      'paging file … too small',
      'commit_memory … failed',
      'Native memory allocation … failed',
      'mmap … failed to map',
      'Could not reserve enough space for object heap',
    ],
  ],
  [
    'java_version_mismatch',
    [
      'UnsupportedClassVersion',
      'compiled by a more recent',
      'requires Java',
      'requires running the server with Java',
      'wrong Java',
      'incompatible … java',
      'java … incompatible',
      'class file version',
      'VerifyError',
      /Java \d+ or above/i,
      'update Java',
      'Unsupported Java detected',
      /Only up to Java \d+ is supported/i,
      'Unsupported major.minor version',
    ],
  ],
  ['world_lock', ['session.lock', 'session lock', 'Failed to check … lock', 'lock … file', 'world … locked']],
  [
    'plugin_crash',
    [
      'could not load plugin',
      'error … enabling plugin',
      'error … while enabling',
      'plugin … failed',
      'failed to register events',
      'has failed to register',
      'Plugin … could not',
      'disabling plugin',
    ],
  ],
  [
    'fabric_mod_error',
    [
      'net.fabricmc.loader … FormattedException',
      'Unmet dependency',
      'unmet mod depend',
      'fabric … failed',
      'failed … fabric',
      'fabricmc … error',
      'Mixin apply … failed',
      'MixinApplicator',
      'mixin … transformer',
      'Failed to apply … transform',
    ],
  ],
  [
    'forge_mod_error',
    [
      'ModLoadingException',
      'LoaderExceptionModCrash',
      'FML … problem',
      'Broken mod set',
      'Dependency loop',
      'The following problems were found',
      'unsatisfied dependency',
      'requires {',
      'forge … failed',
      'fml … error',
      'ServerLaunchWrapper',
    ],
  ],
  [
    'mod_conflict_error',
    ['Incompatible mods', 'mod … failed to load', 'failed … load … mod', 'This mod requires'],
  ],
  [
    'client_mod_error',
    [
      'Cannot load class … in environment type SERVER',
      'Attempted to load class … invalid dist DEDICATED_SERVER',
      'Could not execute entrypoint stage … main … due to errors',
    ],
  ],
  [
    'mod_crash_error',
    [
      'An exception occurred when launching the server',
      'Error invoking MC server bundler',
      'Uncaught exception in thread … main',
      'net.minecraft.util.crash.CrashException',
      'Error upgrading chunk',
    ],
  ],
  [
    'invalid_path',
    ['Cannot run server in a directory with', '! or + … pathname', 'directory … ! … pathname'],
  ],
  [
    'minecraft_crash_report',
    ['Minecraft Crash Report', '---- Crash Report ----', /crash-\d{4}-\d{2}-\d{2}/i],
  ],
  [
    'missing_file',
    [
      'FileNotFoundException',
      'NoSuchFileException',
      'No such file',
      'file not found',
      'cannot find file',
      'Failed to find class associated with library',
      'server is missing critical libraries',
      'Could not find or load main class @user_jvm_args',
      'Error decoding percent encoded characters',
      'The system cannot find the path specified',
      // Consoles of Windows lose the accents.
      /sistema n.o pode encontrar o caminho/i,
      /syst.me ne peut pas trouver le chemin/i,
    ],
  ],
  ['eula_not_accepted', ['you need to agree to the EULA', 'eula.txt']],
  ['java_not_found', ['spawn ENOENT', 'Cannot find java', 'java … not found']],
  ['permission_denied', [/\bEACCES\b/i, 'Permission denied', 'Access is denied', 'access denied']],
  [
    'download_error',
    [
      'These libraries failed to download',
      'There was an error during installation',
      'NoRouteToHostException',
      'No route to host',
      'SocketTimeoutException',
      'failed … download',
      'download … failed',
      'Failed to run processor',
    ],
  ],
  ['unsupported_mc_version', ['has no intermediary']],
];

const findCauses = classifierFor(SERVER_LOG_ERROR_PATTERNS);

/**
 * Finds out from the last lines of its console why a server did not start. The failure itself counts only when they tell
 * nothing: whoever waited in vain says so.
 */
export function classifyServerError(logLines: readonly string[], rawError = ''): ServerErrorInfo {
  const causes = findCauses(logLines);
  const isLate = causes.length === 0 && /timed out/i.test(rawError);
  return explain(isLate ? [{ category: 'timeout' }] : causes, ERROR_DESCRIPTIONS);
}
