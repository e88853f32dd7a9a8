/*
 * Turns the error of a failed creation or start into an AppError that carries a category, a title,
 * a description and context for support. Both exported functions first look for a known failure in
 * the error, and match the cached console and the error's message only if it gives no category.
 * The console comes from the log cache shared by server id, so it must still hold the lines of
 * this attempt when they are called.
 */
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import { CAUSES, type CauseKind } from '#shared/texts/causes';
import { FAILURES, type Failure, type FailureCode } from '#shared/texts/failures';
import { formatPhrase } from '#shared/texts/phrase';
import type { AppError } from '#shared/types/result';
import type { ServerErrorInfo } from '#shared/types/server-error-info';
import type { StoredServer } from '#shared/types/server-record';
import { getLogCacheForServer } from '../live';
import {
  buildErrorLineProps,
  buildServerErrorProps,
  classifyPrepError,
  classifyServerError,
  findNeededJava,
  getRequiredModsModpackDetails,
  LOG_TAIL_LINES,
  ServerSetupErrors,
} from './errors';

/** A creation or a start that has failed. */
interface Attempt {
  readonly server: StoredServer;
}

const consoleOf = ({ server }: Attempt) => getLogCacheForServer(server.id).slice(-LOG_TAIL_LINES);

const contextOf = ({ server }: Attempt) => ({
  serverId: server.id,
  serverType: server.serverType,
  version: server.version ?? '',
});

/** The catalogue ids of a server's modpack, mods and plugins. */
function contentIdsOf({ required_mods = [], selectedPlugins = [] }: StoredServer) {
  // The list can also hold the modpack's own row, which is reported separately and must not count
  // as a mod.
  const mods = required_mods.filter(({ type }) => type === 'mod');
  // A row without a usable id vanishes, because flatMap drops an empty array: rows with projectId
  // 'a', with only id 'b' and with neither give ['a', 'b'].
  const ids = {
    modpack_id: getRequiredModsModpackDetails(required_mods)?.projectId,
    mod_ids: mods.flatMap(({ projectId, id }) => projectId || id || []),
    plugin_ids: selectedPlugins.flatMap(({ projectId }) => projectId || []),
  };
  // The length check works for the single modpack id as well as for the lists, so a missing id and
  // an empty list are both left out of the context.
  return Object.fromEntries(Object.entries(ids).filter(([, value]) => value?.length));
}

/**
 * Known failures are looked up without regard to the phase, so both groups are merged. For a
 * category in both, the entry of the start wins.
 */
const KNOWN_CAUSES = { ...CAUSES.preparation, ...CAUSES.start };

/** Failures with a clear message for the user, and their categories for support. */
const CATEGORIES: { readonly [Code in FailureCode]?: keyof typeof KNOWN_CAUSES } = {
  newServerWithoutFolder: 'invalid_path',
  newServerInPlaceOfAll: 'invalid_path',
  newServerInOtherServer: 'invalid_path',
  newServerFolderNotEmpty: 'invalid_path',
  newServerFolderReplaced: 'invalid_path',
  folderSilent: 'invalid_path',
  folderMissing: 'invalid_path',
  folderNotForJava: 'invalid_path',
  folderNotForPaper: 'invalid_path',
  newServerPlaceAway: 'invalid_path',
  folderNotWritable: 'permission_denied',
  folderWithoutRoom: 'disk_full',
  driveFull: 'disk_full',
  diskFull: 'disk_full',
  packFilesUnknown: 'download_error',
  curseForgeNotSetUp: 'download_error',
  contentNotDownloaded: 'download_error',
  fileNameTaken: 'mod_conflict_error',
  worldInUse: 'world_in_use',
  worldNotThere: 'world_not_found',
  worldPartElsewhere: 'world_not_found',
  packNotThere: 'missing_file',
  ownJarNotThere: 'missing_file',
  jarNotReadable: 'missing_file',
  notAJar: 'missing_file',
  driveReadOnly: 'permission_denied',
  fileInUse: 'resource_busy',
  controlServiceEnded: 'process_terminated',
  serviceSilent: 'download_error',
  serviceRefuses: 'download_error',
  downloadIsOther: 'download_error',
  geyserUnavailable: 'download_error',
  geyserNeedsNewerGame: 'unsupported_mc_version',
  javaNotFound: 'java_not_found',
  javaCannotRun: 'java_not_found',
  rosettaMissing: 'java_not_found',
  portOfOtherProgram: 'port_conflict',
};

interface Explanation {
  readonly info: ServerErrorInfo;
  /** A more specific message than the category. */
  readonly failure?: Failure;
}

/** Explains failures with a known cause, without searching the console. */
function explainKnown(cause: unknown): Explanation | undefined {
  const failure = knownFailureOf(cause);
  const category = failure && CATEGORIES[failure.code];
  // A known failure without an entry in the table ends here too, such as startScriptFailed, and
  // the caller then classifies the text instead.
  if (!category) return undefined;
  const { title } = KNOWN_CAUSES[category];
  // The title belongs to the category, but the description is the failure's own phrase with its
  // values, so the user reads the specific cause.
  const description = formatPhrase(FAILURES, failure);
  const descriptions = [{ category, title, description }];
  const info = { categories: [category], matchedLines: [], primaryCategory: category, title, description };
  return { failure, info: { ...info, descriptions } };
}

/**
 * Adds the phase to a copy of the info, and keeps the failure beside it because it goes into the
 * AppError and not into the context.
 */
const ofKind = (kind: CauseKind, { info, failure }: Explanation) => ({
  error_info: { ...info, kind },
  failure,
});

/** Why the files of a server could not be prepared. */
export function explainPreparation(creation: Attempt, cause: unknown): AppError {
  const lines = consoleOf(creation);
  const explanation = explainKnown(cause) ?? { info: classifyPrepError(lines, messageOf(cause)) };
  const { error_info, failure } = ofKind('preparation', explanation);
  const context = {
    ...contextOf(creation),
    serverDirectory: creation.server.serverPath,
    ...buildErrorLineProps(explanation.info, lines),
    error_info,
  };
  // The failure is set after the spread so that it replaces one from the builder. It is undefined
  // if only the text was classified.
  return { ...ServerSetupErrors.serverPreparationFailed(context, cause), failure };
}

/** Why a prepared server did not start. If the console contains no known cause, the user sees the error itself. */
export async function explainStart(creation: Attempt, cause: unknown): Promise<AppError> {
  const { server } = creation;
  const logLines = consoleOf(creation);
  const rawError = messageOf(cause);
  let kind: CauseKind = 'start';
  let explanation = explainKnown(cause) ?? { info: classifyServerError(logLines, rawError) };
  // Only the classifier can give 'unknown', since no known failure is mapped to it.
  if (explanation.info.primaryCategory === 'unknown') {
    // Causes such as a full disk affect a first start as well as the preparation.
    kind = 'preparation';
    // The empty list limits this second attempt to the error's message. The known failure is kept
    // only if this finds nothing either, so that a category found here is not overlaid by a vaguer
    // message.
    const info = classifyPrepError([], rawError);
    explanation = { info, failure: info.primaryCategory === 'unknown' ? knownFailureOf(cause) : undefined };
  }
  const { error_info, failure } = ofKind(kind, explanation);
  // Asks the cause again, because the failure above is dropped as soon as the text yields a
  // category.
  const hasScriptFailed = knownFailureOf(cause)?.code === 'startScriptFailed';
  const neededJava =
    error_info.primaryCategory === 'java_version_mismatch' ? findNeededJava(logLines) : undefined;
  // The error_info comes last, so it wins over a field of the same name from the spreads. The
  // script flag appears only when true, as spreading false adds nothing.
  const context = {
    ...contextOf(creation),
    ...contentIdsOf(server),
    ...(await buildServerErrorProps({ server, logLines, rawError })),
    error_info: { ...error_info, ...(hasScriptFailed && { hasScriptFailed }), neededJava },
  };
  // If the console shows that Java 21 is needed, the user gets newServerNeedsJava with java 21.
  // This cannot displace a known failure, because none is mapped to java_version_mismatch.
  const needs: Failure | undefined =
    neededJava === undefined ? undefined : { code: 'newServerNeedsJava', values: { java: neededJava } };
  const error = { ...ServerSetupErrors.serverStartFailed(context, cause), failure: failure ?? needs };
  return error_info.primaryCategory === 'unknown' ? { ...error, userMessage: rawError } : error;
}
