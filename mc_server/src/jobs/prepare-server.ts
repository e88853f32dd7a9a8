/*
 * Chooses the preparation that fits a request and runs it. The server type is lower-cased and
 * looked up in a table, but a loader's type is redirected to the modpack entry when the request
 * carries a pack. A type without an entry is logged and thrown before any preparation begins.
 */
import { loaderAmong } from '#shared/rules/server-kinds';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { prepareBedrock } from '../bedrock';
import type { OnStage } from '../jars';
import { prepareFabric, prepareForge, prepareNeoForge, prepareQuilt } from '../loaders';
import { logDebug, logError } from '../log';
import { prepareMrpack } from '../modpacks';
import { type Preparation, preparePaper, prepareVanilla } from '../new-server';

/** Preparations by server type. "modpack" also serves loaders with a pack. */
const PREPARATIONS: ReadonlyMap<string, Preparation> = new Map([
  ['vanilla', prepareVanilla],
  ['paper', preparePaper],
  ['bedrock', prepareBedrock],
  ['fabric', prepareFabric],
  ['forge', prepareForge],
  ['neoforge', prepareNeoForge],
  ['quilt', prepareQuilt],
  ['modpack', prepareMrpack],
]);

/**
 * "mrpack" has no entry in the table above and is served because this set redirects it to
 * "modpack".
 */
const MODPACK_TYPES = new Set(['modpack', 'mrpack']);

/**
 * Null, undefined, empty and blank values count as not given, so a field of spaces does not turn a
 * loader's request into a modpack.
 */
const isGiven = (value: unknown): boolean => String(value ?? '').trim() !== '';

/** The kind of preparation. A loader's server with a pack in its request is prepared as a modpack. */
export function kindOfRequest({ serverType, modpackPath, modpackVersionId }: PrepareRequest) {
  // A missing type becomes the text "undefined", which has no entry in the table.
  const normalized = String(serverType).toLowerCase();
  const hasModpackInputs = isGiven(modpackPath) || isGiven(modpackVersionId);
  const useMrpackPipeline =
    MODPACK_TYPES.has(normalized) || (loaderAmong(normalized) !== undefined && hasModpackInputs);
  return { normalized, hasModpackInputs, useMrpackPipeline };
}

/** Fills this service's folder with the requested server. */
export async function prepareServer(
  request: PrepareRequest,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  const { serverType } = request;
  const { normalized, hasModpackInputs, useMrpackPipeline } = kindOfRequest(request);
  logDebug(
    `[prepareServer] serverType=${serverType} normalized=${normalized} hasModpackInputs=${hasModpackInputs} useMrpackPipeline=${useMrpackPipeline}`,
  );
  const prepare = PREPARATIONS.get(useMrpackPipeline ? 'modpack' : normalized);
  if (!prepare) {
    logError(`[prepareServer] unknown serverType=${serverType}`);
    throw new Error(`Unknown server type: ${serverType}`);
  }
  await prepare(request, onStage, signal);
}
