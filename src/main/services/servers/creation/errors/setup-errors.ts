/*
 * Builds the error objects for failures while a server is set up or started. Each entry of the
 * exported table is a factory that is fixed in advance with its code, phase, texts and retry flag,
 * and takes the context and an optional cause when the failure happens. The cause is turned into a
 * detail text once, and both messages can draw on it. The factories return the object and do not
 * throw it.
 */
import { messageOf } from '#node/errors';
import type { AppError } from '#shared/types/result';

/** Details about the server that are recorded with the failure. */
type Context = Readonly<Record<string, unknown>>;

/**
 * The phase does not decide whether a retry makes sense: invalidServerType and portCheckFailed are
 * both in VALIDATION, but only the second is retryable.
 */
type Phase = 'VALIDATION' | 'PREPARATION' | 'STARTUP';

/**
 * Counted in UTF-16 units, as string length is, and without the ellipsis.
 */
const MAX_DETAIL_LENGTH = 280;

/**
 * A detail of 280 units stays whole, and one of 281 becomes the first 280 plus the ellipsis. Only
 * the text for the user is shortened this way, while the message keeps the full detail.
 */
const clipped = (detail: string) =>
  detail.length > MAX_DETAIL_LENGTH ? `${detail.slice(0, MAX_DETAIL_LENGTH)}…` : detail;

/**
 * Without a cause the detail is empty, which serverPreparationFailed uses to choose its general
 * text. Only undefined counts as no cause, so null still goes to messageOf.
 */
const detailOf = (cause: unknown) => (cause === undefined ? '' : messageOf(cause));

/** Creates a factory for one kind of failure. */
const define =
  (
    code: string,
    phase: Phase,
    message: (context: Context, detail: string) => string,
    userMessage: string | ((detail: string) => string),
    retryable = true,
  ) =>
  (context: Context, cause?: unknown): AppError => {
    // Computed once for each failure, so the message and the user's text describe the cause in the
    // same words.
    const detail = detailOf(cause);
    // The caller's context is spread last, so a key named operation or phase in it replaces the
    // value set here. The cause is passed on as it came, beside the text made from it. For
    // example, portCheckFailed({ port: 25565 }) gives the type "SERVER/PORT_CHECK_FAILED" and the
    // message "Failed to check port availability: 25565".
    return {
      type: `SERVER/${code}`,
      message: message(context, detail),
      userMessage: typeof userMessage === 'string' ? userMessage : userMessage(detail),
      context: { operation: 'SERVER_SETUP', phase, ...context },
      retryable,
      cause,
    };
  };

/**
 * The failures of setup and start, for the window and the failure log. Some are only reserved names, because their
 * checks throw a `FailureError` instead.
 */
export const ServerSetupErrors = {
  invalidServerDirectory: define(
    'INVALID_SERVER_DIRECTORY',
    'VALIDATION',
    ({ serverDirectory }) => `Invalid server directory: ${serverDirectory}`,
    'Please select a valid server directory.',
    false,
  ),
  invalidServerType: define(
    'INVALID_SERVER_TYPE',
    'VALIDATION',
    ({ serverType }) => `Invalid server type: ${serverType}`,
    'Please select a valid server type.',
    false,
  ),
  invalidRamAmount: define(
    'INVALID_RAM_AMOUNT',
    'VALIDATION',
    ({ ramAllocated }) => `Invalid RAM amount: ${ramAllocated || 0}MB`,
    'Please allocate at least 512MB of RAM.',
    false,
  ),
  invalidJavaPath: define(
    'INVALID_JAVA_PATH',
    'VALIDATION',
    ({ javaPath }) => `Invalid Java path: ${javaPath}`,
    'Please select a valid Java installation.',
    false,
  ),
  log4jPatchFailed: define(
    'LOG4J_PATCH_FAILED',
    'PREPARATION',
    ({ fileName }) => `Failed to download Log4j patch file${fileName ? `: ${fileName}` : ''}`,
    'Failed to apply security patches. Please try again.',
  ),
  processSpawnFailed: define(
    'PROCESS_SPAWN_FAILED',
    'STARTUP',
    (_, detail) => `Failed to spawn Minecraft server process: ${detail}`,
    'Failed to start the server. Please check your configuration and try again.',
  ),
  serverStartFailed: define(
    'SERVER_START_FAILED',
    'STARTUP',
    (_, detail) => `Server startup failed: ${detail}`,
    'Failed to start the server. Please check the logs for more details.',
  ),
  serverPreparationFailed: define(
    'SERVER_PREPARATION_FAILED',
    'PREPARATION',
    (_, detail) => `Server preparation failed: ${detail}`,
    (detail) =>
      detail
        ? `Failed to prepare server files: ${clipped(detail)}`
        : 'Failed to prepare server files. Please check your configuration and try again.',
  ),
  jarDownloadFailed: define(
    'JAR_DOWNLOAD_FAILED',
    'PREPARATION',
    ({ serverType, version }) =>
      `Failed to download server JAR for ${serverType || 'server'} version ${version}`,
    'Failed to download server files. Please check your internet connection and try again.',
  ),
  modpackValidationFailed: define(
    'MODPACK_VALIDATION_FAILED',
    'VALIDATION',
    (_, detail) => `Modpack validation failed: ${detail}`,
    'The modpack configuration is invalid. Please check the modpack files.',
    false,
  ),
  portCheckFailed: define(
    'PORT_CHECK_FAILED',
    'VALIDATION',
    ({ port }) => `Failed to check port availability: ${port}`,
    'Unable to check if the port is available. Please try a different port.',
  ),
  javaCompatibilityCheckFailed: define(
    'JAVA_COMPATIBILITY_CHECK_FAILED',
    'VALIDATION',
    ({ versionId }) => `Failed to check Java compatibility for version ${versionId}`,
    'Unable to verify Java compatibility. Please check your Java installation.',
  ),
} as const;
