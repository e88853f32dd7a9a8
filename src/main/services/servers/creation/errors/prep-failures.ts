/*
 * Turns the console output of a failed server preparation into known causes with their texts. The
 * pattern table feeds a classifier that is built once, when the module loads. For each failure,
 * the console lines and the error text go through that classifier together, then causes that
 * merely follow from another found cause are dropped, and the rest is joined with the texts for
 * preparation. No state is kept between calls.
 */
import { CAUSES } from '#shared/texts/causes';
import type { ServerErrorInfo } from '#shared/types/server-error-info';
import { classifierFor, explain, type Patterns, without } from './classification';

/**
 * The categories are the keys of the text table, so a new cause needs its text there before
 * CONSEQUENCES can name it.
 */
type PrepFailure = keyof typeof CAUSES.preparation;

const PREP_PATTERNS: Patterns<PrepFailure> = [
  [
    'curseforge_browser_required',
    [
      'CF_REQUIRES_BROWSER_RESOLUTION',
      'cf-server-pack … fileId',
      'curseforge … browser … window',
      'Use the browser window to download',
      'download was not completed',
    ],
  ],
  [
    'curseforge_no_download_url',
    ['has no working download URL', 'CURSEFORGE_NO_DOWNLOAD_URL', 'no working download URL from the API'],
  ],
  ['mc_server_error', [/mc_server\b.*returned 5\d\d/i, 'mc_server startup timeout', 'mc_server exited']],
  ['tunnel_creation_failed', ['Tunnel creation failed', 'tunnel not found in active tunnels list']],
  ['server_already_running', ['Cannot update while server is running', 'mc_server … returned 409']],
  ['version_not_found', ['not found in manifest', /Paper API 40\d/i, 'No Paper builds found']],
  ['world_in_use', ['Imported world is currently in use', 'world … in use … another process']],
  [
    'world_not_found',
    [
      'World directory … not found',
      'Not a valid Bedrock world',
      'Failed to import world … Invalid',
      "EINVAL … can't copy between filesystems",
    ],
  ],
  ['disk_full', ['ENOSPC', 'no space left on device']],
  ['resource_busy', ['EBUSY', 'resource busy or locked']],
  [
    'permission_denied',
    [/\b(?:EPERM|EACCES)\b/i, 'Permission denied', 'Access is denied', 'operation not permitted'],
  ],
  ['missing_file', [/\b(?:ENOENT|ENOTEMPTY)\b/i, 'no such file or directory', 'file not found']],
  // Without an internet connection, each installer fails with its own message.
  [
    'download_error',
    [
      without('Failed to download', 'ENOSPC', 'EPERM', 'EACCES', 'terminated'),
      'download … failed',
      without('failed … download … after … attempt', 'ENOSPC', 'EPERM', 'EACCES', 'terminated'),
      'Batch file fetch failed',
      'Bedrock links API 500',
      /(?<!Tunnel creation failed: )fetch failed/i,
      'unexpected EOF',
      'unexpected end of file',
      'end of central directory',
      'invalid comment length',
      // The message of the application's own downloads.
      'did not answer within',
      'sent nothing for',
      'The connection broke off',
      /The file's \w+ is \w+ instead of/,
      / answered [45]\d\d\b/,
      /\b(?:(?:Manifest|Version details|HTTP) [45]|Paper API 5)\d\d\b/,
      // Messages of installers that run in Java.
      'java.net.UnknownHostException',
      'java.net.ConnectException',
      'java.net.SocketTimeoutException',
      /\b(?:ENOTFOUND|EAI_AGAIN|ENETUNREACH|ETIMEDOUT)\b/,
      // A refused local connection means that the control service does not respond.
      /\b(?:ECONNREFUSED|ECONNRESET|EHOSTUNREACH)\b(?!.*127\.0\.0\.1)/,
    ],
  ],
  [
    'installer_failed',
    [
      'forge … installer … exit',
      'installer … exit … code',
      without('Failed to run … installer', 'EACCES', 'EPERM', 'ENOENT'),
      without('spawn … installer', 'EACCES', 'EPERM'),
      without('installer … failed', 'EACCES', 'EPERM', 'ENOENT'),
      without('failed to run new installer', 'EACCES', 'EPERM', 'ENOENT'),
      without('Fabric installation failed', 'ENOSPC', 'ENOENT'),
      without('NeoForge installation failed', 'ENOSPC', 'ENOENT'),
    ],
  ],
  ['java_not_found', ['spawn ENOENT', /Cannot find java\b/i]],
  [
    'java_version_mismatch',
    [
      'UnsupportedClassVersion',
      'requires Java',
      'wrong Java',
      'class file version',
      'Unsupported major.minor version',
    ],
  ],
  ['process_terminated', [/(?:^|:\s+)terminated[^\S\n]*$/im]],
];

/**
 * Must stay below the table, which is read as soon as this line runs.
 */
const findCauses = classifierFor(PREP_PATTERNS);

/** Each cause with the ones that are only its consequences, and are ignored beside it. */
const CONSEQUENCES: Partial<Record<PrepFailure, readonly PrepFailure[]>> = {
  disk_full: ['mc_server_error'],
  mc_server_error: ['permission_denied', 'missing_file'],
  download_error: ['missing_file'],
};

/** Finds the causes of a failed preparation in the last console lines and in the error. */
export function classifyPrepError(logLines: readonly string[], rawError?: string): ServerErrorInfo {
  // The error joins as one more entry at the end of a new array, so the caller's lines stay
  // unchanged. An empty error text counts as none.
  const causes = findCauses(rawError ? [...logLines, rawError] : logLines);
  // Collected from all causes before any is removed, so a cause that is itself covered still
  // covers others. With disk_full, mc_server_error and missing_file found, disk_full covers the
  // second, which covers the third, and only disk_full remains.
  const covered = causes.flatMap(({ category }) => CONSEQUENCES[category] ?? []);
  // The filter cannot empty a list that had causes, because CONSEQUENCES has no cycle. A new entry
  // must keep it so, or two causes could remove each other.
  return explain(
    causes.filter(({ category }) => !covered.includes(category)),
    CAUSES.preparation,
  );
}
