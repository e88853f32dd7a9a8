import type { ServerErrorInfo } from '#shared/types/server-error-info';
import { classifierFor, type Descriptions, explain, type Patterns, without } from './classification';

/** What the player reads about a server whose files could not be prepared. */
const PREP_ERROR_DESCRIPTIONS = {
  curseforge_browser_required: {
    title: 'CurseForge download not completed',
    description:
      'This mod or modpack must be downloaded through CurseForge directly because its author disabled API downloads. A CurseForge window should have opened — complete the download there, then try again.',
  },
  curseforge_no_download_url: {
    title: 'Mod unavailable for download',
    description:
      'CurseForge did not return a working download for this file, and the browser download did not complete. The file may have been removed or restricted — try a different version of the mod, or install it from the CurseForge page in the app.',
  },
  mc_server_error: {
    title: 'Server service error',
    description:
      'The server management service hit an internal error during setup. This is often antivirus software blocking a file operation, or another process holding a server file open. Try excluding the server folder from antivirus scans, then try again.',
  },
  installer_failed: {
    title: 'Mod loader installation failed',
    description:
      'The Forge, Fabric, or NeoForge installer exited with an error. This is usually a corrupted download or an incompatible Java version — check the console output above for the installer’s own error message.',
  },
  tunnel_creation_failed: {
    title: 'Tunnel creation failed',
    description:
      'A network tunnel could not be created for your server. This is often temporary — check your internet connection and try again. If it keeps happening, try signing out and back in to refresh your tunnel account.',
  },
  process_terminated: {
    title: 'Setup was interrupted',
    description:
      'The setup process ended before it finished. This can happen if the app was closed during setup, or if a download connection dropped. Try running setup again.',
  },
  world_not_found: {
    title: 'World not found',
    description:
      'The world folder you selected could not be found or is not a valid world. Make sure the folder still exists and contains a level.dat file, then try again.',
  },
  world_in_use: {
    title: 'World is in use',
    description:
      'The world you are importing appears to be locked by another process. Close Minecraft and any other server using that world, then try again.',
  },
  disk_full: {
    title: 'Disk is full',
    description:
      'There is not enough free space on the drive to set up this server. Free up some space and try again.',
  },
  resource_busy: {
    title: 'File is in use',
    description:
      'A file needed for setup is locked by another process — often antivirus software or a server that is still running. Close other applications and try again.',
  },
  version_not_found: {
    title: 'Minecraft version not available',
    description:
      'The selected Minecraft version could not be found for this server type. It may not be released yet or may not be supported by this loader — try selecting a different version.',
  },
  server_already_running: {
    title: 'Server is already running',
    description: 'Setup cannot continue while the server is running. Stop the server, then try again.',
  },
  permission_denied: {
    title: 'Permission denied',
    description:
      'Setup was blocked from creating or modifying a file. This is usually folder permissions or antivirus software — try choosing a different server folder, or run the app as administrator.',
  },
  missing_file: {
    title: 'Missing file',
    description:
      'A file needed for setup could not be found. A download may have been incomplete — try running setup again.',
  },
  download_error: {
    title: 'Download failed',
    description:
      'A required file failed to download or arrived incomplete. Check your internet connection and try again.',
  },
  java_not_found: {
    title: 'Java not found',
    description:
      'Java could not be found at the configured path. Make sure Java is installed, then check the Java path in server settings.',
  },
  java_version_mismatch: {
    title: 'Wrong Java version',
    description:
      'The installed Java version may not be compatible with this Minecraft version or mod loader. Check the Java version in server settings.',
  },
  unknown: {
    title: 'Setup failed',
    description: "We couldn't determine why setup failed. Check the console output above for more details.",
  },
} satisfies Descriptions<string>;

type PrepFailure = keyof typeof PREP_ERROR_DESCRIPTIONS;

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
      // Our own downloads say it like this.
      'did not answer within',
      'sent nothing for',
      'The connection broke off',
      /The file's \w+ is \w+ instead of/,
      / answered [45]\d\d\b/,
      /\b(?:(?:Manifest|Version details|HTTP) [45]|Paper API 5)\d\d\b/,
      /\b(?:ENOTFOUND|EAI_AGAIN|ENETUNREACH|ETIMEDOUT)\b/,
      // On this computer, it is our own service that does not answer.
      /\b(?:ECONNREFUSED|ECONNRESET|EHOSTUNREACH)\b(?!.*127\.0\.0\.1)/,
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

const findCauses = classifierFor(PREP_PATTERNS);

/** What these failures say of files follows from them, and is no cause of its own. */
const COVERED: Partial<Record<PrepFailure, readonly PrepFailure[]>> = {
  disk_full: ['mc_server_error'],
  mc_server_error: ['permission_denied', 'missing_file'],
  download_error: ['missing_file'],
};

/** Finds out from the last lines of the console, and from the failure itself, why files could not be prepared. */
export function classifyPrepError(logLines: readonly string[], rawError?: string): ServerErrorInfo {
  const causes = findCauses(rawError ? [...logLines, rawError] : logLines);
  const covered = causes.flatMap(({ category }) => COVERED[category] ?? []);
  return explain(
    causes.filter(({ category }) => !covered.includes(category)),
    PREP_ERROR_DESCRIPTIONS,
  );
}
