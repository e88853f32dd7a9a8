/*
 * Explains a failed server start from the last lines of its console. The lines run through a
 * classifier made from the pattern table, and the causes found are sorted so that the most
 * reliable ones come first. A port conflict is then renamed if the lines show that the configured
 * address is at fault. The error text serves as a fallback for timeouts when the console gives no
 * cause. Unlike the classification of preparation failures, no cause is dropped here in favour of
 * another.
 */
import { isAddressForeign } from '#shared/rules/startup-line';
import { CAUSES } from '#shared/texts/causes';
import type { ServerErrorInfo } from '#shared/types/server-error-info';
import { classifierFor, explain, type Patterns, without } from './classification';

/**
 * Keys of the texts for a failed start. The table below has no patterns for wrong_server_ip and
 * timeout, because the functions at the end of the file assign these two.
 */
type StartFailure = keyof typeof CAUSES.start;

/** The program, not a class such as "java.lang.Error". */
const JAVA = String.raw`(?<![\w.])java(?:\.exe)?(?!\.?\w)`;

/**
 * Some forms depend on details that are easily lost in an edit. JAVA matches "java" and "java.exe"
 * but not "javaw" or "java.lang.Error", so class names in a stack trace do not count as a wrong
 * Java version. The dot in "n.o" stands for exactly one character, so it accepts the accented
 * letter, a plain one or a replacement sign. "spawn C:\jre\bin\java.exe ENOENT" needs the
 * expression of its own, because the path separates the two words of "spawn ENOENT". "ERROR 404: "
 * counts as a failed download, but "ERROR 503: " does not match that form.
 */
const SERVER_LOG_ERROR_PATTERNS: Patterns<StartFailure> = [
  ['java_option_unknown', ['Unrecognized VM option', 'Unrecognized option:']],
  [
    'port_conflict',
    [
      'bind to port',
      'address already in use',
      'EADDRINUSE',
      'port … in use',
      'port occupied',
      'port … busy',
      'port … is already used by',
      'failed to bind',
      'java.net.BindException',
      'bind(..) failed',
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
      new RegExp(`\\bincompatible\\b.{0,80}${JAVA}`, 'i'),
      new RegExp(`${JAVA}.{0,80}\\bincompatible\\b`, 'i'),
      'class file version',
      'Unsupported class file major version',
      'AppClassLoader cannot be cast to … URLClassLoader', // Forge up to 1.12
      'module java.base does not export', // Forge up to 1.16
      /Java \d+ or above/i,
      new RegExp(`update ${JAVA}`, 'i'),
      'Unsupported Java detected',
      /Only up to Java \d+ is supported/i,
      'Unsupported major.minor version',
      'Could not find or load main class @', // Java 8 reads no files of options
      /\(java\), but only the wrong version is present/i, // Fabric
    ],
  ],
  [
    'mod_missing',
    [
      'requires … which is missing', // Fabric and Quilt
      "Actual version: '[MISSING]'", // Forge
      'have missing', // Forge up to 1.12
      'Currently, … not installed', // NeoForge
    ],
  ],
  ['datapack_error', ['Failed to load datapacks']],
  // A locked or missing file can have the same message.
  [
    'permission_denied',
    [/\bEACCES\b/i, 'AccessDeniedException', 'Permission denied', 'Access is denied', 'access denied'],
  ],
  [
    // The spaces exclude "blocks" and "blocked".
    'world_lock',
    ['session.lock', 'session lock', 'Failed to check … lock', ' lock … file', 'world …  locked'],
  ],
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
      'MissingModsException',
      'Missing or unsupported mandatory dependencies',
      'The following problems were found',
      'unsatisfied dependency',
      'requires {',
      without('forge … failed', 'update information'),
      'fml … error',
      'ServerLaunchWrapper',
    ],
  ],
  [
    'mod_conflict_error',
    ['Incompatible mods', 'mod … failed to load', 'failed … load …  mod', 'This mod requires'],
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
      'IncompatibleClassChangeError',
      'VerifyError',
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
      without('FileNotFoundException', 'Permission denied', 'Access is denied'),
      'NoSuchFileException',
      'No such file',
      'file not found',
      'cannot find file',
      'Failed to find class associated with library',
      'server is missing critical libraries',
      'Error decoding percent encoded characters',
      'The system cannot find the path specified',
      // Windows consoles drop accents.
      /sistema n.o pode encontrar o caminho/i,
      /syst.me ne peut pas trouver le chemin/i,
    ],
  ],
  ['eula_not_accepted', ['you need to agree to the EULA', 'eula.txt']],
  [
    'java_not_found',
    [
      'spawn ENOENT',
      /spawn .{0,300}java(?:\.exe)? ENOENT/i,
      'Cannot find java',
      new RegExp(`${JAVA}.{0,80} not found`, 'i'),
    ],
  ],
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
      // Programs that start scripts use for downloads.
      /\bcurl: \(\d+\)/,
      /\bERROR 4\d\d: /,
      'Unable to access jarfile',
    ],
  ],
  ['unsupported_mc_version', ['has no intermediary']],
];

/**
 * Built once at load and shared by all calls, so the table above must be complete by this point.
 */
const findCauses = classifierFor(SERVER_LOG_ERROR_PATTERNS);

/** Causes with unambiguous patterns. */
const CERTAIN: ReadonlySet<string> = new Set([
  'java_option_unknown',
  'java_version_mismatch',
  'port_conflict',
  'out_of_memory',
  'eula_not_accepted',
  'mod_missing',
  'datapack_error',
]);
/** Causes with messages that games write before any failure, so every other cause is more specific. */
const GENERAL: ReadonlySet<string> = new Set(['mod_crash_error', 'minecraft_crash_report']);
/**
 * Gives 0 for a certain cause, 1 for an ordinary one and 2 for a general one; lower ranks come
 * first. For example, port_conflict gets 0 + 0, world_lock 1 + 0 and mod_crash_error 1 + 1. A
 * category must not be in both sets, or it would get 1 and mix with the ordinary causes.
 */
const rankOf = ({ category }: { readonly category: string }) =>
  Number(!CERTAIN.has(category)) + Number(GENERAL.has(category));

/**
 * Returns the causes in order of rank, with the port conflict already renamed where needed. The
 * console lines are read twice: once for the causes, and once as a whole to judge the address.
 */
function causesIn(logLines: readonly string[]) {
  // The sort is stable, so causes of equal rank keep the order in which the classifier returned
  // them. For example, mod_crash_error, world_lock, port_conflict becomes port_conflict,
  // world_lock, mod_crash_error. Sorting has to come before the renaming below: wrong_server_ip is
  // not in CERTAIN, so it would get rank 1 and lose the place that port_conflict has earned.
  const causes = findCauses(logLines).toSorted((one, other) => rankOf(one) - rankOf(other));
  // Only port_conflict changes below, so for a foreign address without such a cause the list keeps
  // its content.
  if (!isAddressForeign(logLines)) return causes;
  // If the address is invalid, the game wrongly reports a port conflict.
  return causes.map(({ category, line }) => ({
    category: category === 'port_conflict' ? 'wrong_server_ip' : category,
    line,
  }));
}

/**
 * Finds the causes of a failed start in the last console lines. Of the error itself, only a
 * timeout counts, and only if the lines contain no cause.
 */
export function classifyServerError(logLines: readonly string[], rawError = ''): ServerErrorInfo {
  // The error is left out here on purpose of the order: console causes are settled first, and the
  // error text is consulted only if there are none.
  const causes = causesIn(logLines);
  // A server that hangs because of a locked world, for example, is reported as world_lock even if
  // the error says "timed out". The test ignores case but needs the two words, so "timeout" alone
  // does not match.
  const isLate = causes.length === 0 && /timed out/i.test(rawError);
  // The timeout entry has no line, because its evidence is in the error and not in the console. If
  // neither source gives a cause, explain receives an empty list.
  return explain(isLate ? [{ category: 'timeout' }] : causes, CAUSES.start);
}
